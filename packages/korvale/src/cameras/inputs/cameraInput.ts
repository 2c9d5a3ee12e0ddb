import type { Camera } from "../camera.ts";

/** A way to control a camera. */
export interface CameraInput {
	/** Set when the input is added to a camera. */
	camera: Camera | null;
	getClassName(): string;
	/** The name by which the camera finds it. */
	getSimpleName(): string;
	attachControl(noPreventDefault?: boolean): void;
	detachControl(): void;
	/** Called every frame while the camera is attached. */
	checkInputs?(): void;
}

/** Base class of the built-in inputs. Listens on the engine's current input element. */
export abstract class ElementInput implements CameraInput {
	camera: Camera | null = null;
	private _listening: AbortController | null = null;
	private _noPreventDefault = false;
	private readonly _follow = () => this._listen();

	abstract getClassName(): string;
	abstract getSimpleName(): string;

	/** Adds the event listeners. Each must use `signal`, which removes them. */
	protected abstract listen(element: HTMLElement, signal: AbortSignal): void;

	/** The listeners were removed. Resets all pressed keys and buttons. */
	protected release(): void {}

	/** Accepts `noPreventDefault` alone, or after an element. */
	attachControl(...args: unknown[]): void {
		this.detachControl();
		this._noPreventDefault = args.find((arg) => typeof arg === "boolean") === true;
		this.camera?.getEngine().onInputElementChangedObservable.add(this._follow);
		this._listen();
	}

	detachControl(): void {
		this.camera?.getEngine().onInputElementChangedObservable.remove(this._follow);
		this._stopListening();
	}

	private _listen(): void {
		this._stopListening();
		const element = this.camera?.getEngine().inputElement;
		if (element) {
			this._listening = new AbortController();
			this.listen(element, this._listening.signal);
		}
	}

	private _stopListening(): void {
		if (this._listening) {
			this._listening.abort();
			this._listening = null;
			this.release();
		}
	}

	/** Prevents the page from scrolling and the like, unless the camera was attached with `noPreventDefault`. */
	protected consume(event: Event): void {
		if (!this._noPreventDefault && event.cancelable) {
			event.preventDefault();
		}
	}
}
