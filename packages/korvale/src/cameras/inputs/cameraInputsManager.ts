/*
 * Keeps a camera's inputs in one record and passes attaching, detaching and the check of each
 * frame on to them. Two fields remember whether the element is attached and with which flag, so an
 * input added later is attached at once in the same way. An input's `camera` is set before
 * attaching and cleared after detaching, because ElementInput reaches the engine through it.
 */
import type { Camera } from "../camera.ts";
import type { CameraInput } from "./cameraInput.ts";
import { MouseWheelInput } from "./mouseWheelInput.ts";

/** The inputs of one camera, by their simple names. */
export class CameraInputsManager {
	readonly attached: Record<string, CameraInput> = {};
	private readonly _camera: () => Camera;
	private _isElementAttached = false;
	private _noPreventDefault = false;

	constructor(camera: Camera) {
		this._camera = () => camera;
	}

	/** Ignored if there is already an input with the same simple name. */
	add(input: CameraInput): void {
		const name = input.getSimpleName();
		if (this.attached[name]) {
			return;
		}
		this.attached[name] = input;
		input.camera = this._camera();
		if (this._isElementAttached) {
			this.attachInput(input);
		}
	}

	remove(input: CameraInput): void {
		const name = input.getSimpleName();
		// A different input that merely has the same simple name must not remove the registered
		// one.
		if (this.attached[name] === input) {
			input.detachControl();
			input.camera = null;
			delete this.attached[name];
		}
	}

	removeByName(simpleName: string): void {
		const input = this.attached[simpleName];
		if (input) {
			this.remove(input);
		}
	}

	get(simpleName: string): CameraInput | undefined {
		return this.attached[simpleName];
	}

	attachInput(input: CameraInput): void {
		input.attachControl(this._noPreventDefault);
	}

	detachInput(input: CameraInput): void {
		input.detachControl();
	}

	addMouseWheel(): this {
		this.add(new MouseWheelInput());
		return this;
	}

	attachElement(noPreventDefault = this._noPreventDefault): void {
		// A changed flag goes on to attach every input again; ElementInput detaches itself first,
		// so its listeners aren't doubled.
		if (this._isElementAttached && noPreventDefault === this._noPreventDefault) {
			return;
		}
		this._isElementAttached = true;
		this._noPreventDefault = noPreventDefault;
		for (const input of Object.values(this.attached)) {
			this.attachInput(input);
		}
	}

	detachElement(): void {
		this._isElementAttached = false;
		for (const input of Object.values(this.attached)) {
			this.detachInput(input);
		}
	}

	clear(): void {
		for (const input of Object.values(this.attached)) {
			this.remove(input);
		}
	}

	checkInputs(): void {
		if (!this._isElementAttached) {
			return;
		}
		for (const name in this.attached) {
			this.attached[name]!.checkInputs?.();
		}
	}
}
