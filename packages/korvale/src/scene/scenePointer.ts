import type { Engine } from "../engine/index.ts";
import type { Scene } from "./scene.ts";

/** How far the pointer may move during a tap, in page pixels. */
const tapSlip = 10;

/** What `buttons` has for each `button`. */
const buttonMasks = [1, 4, 2, 8, 16];

/** The position of a pointer event in page pixels of the view, which may be smaller than its element because of its aspect ratio. */
export function readPointerPosition(
	event: Pick<MouseEvent, "clientX" | "clientY">,
	element: HTMLElement,
	engine: Engine,
): { x: number; y: number } {
	const box = element.getBoundingClientRect();
	const [x, y] = [event.clientX - box.left, event.clientY - box.top];
	const level = engine.hardwareScalingLevel;
	const [width, height] = [engine.getRenderWidth() * level, engine.getRenderHeight() * level];
	const scale = Math.min(box.width / width, box.height / height);
	if (!(scale > 0) || (Math.abs(width - box.width) < 2 && Math.abs(height - box.height) < 2)) {
		return { x, y };
	}
	if (getComputedStyle(element).objectFit !== "contain") {
		return { x: (x * width) / box.width, y: (y * height) / box.height };
	}
	return { x: (x - (box.width - width * scale) / 2) / scale, y: (y - (box.height - height * scale) / 2) / scale };
}

/** Updates the scene's pointer position and reports taps. */
export class ScenePointer {
	private _element: HTMLElement | null = null;
	private _listening = new AbortController();
	/** By the ids of the pointers that are down, for each of their buttons. */
	private readonly _presses = new Map<number, Map<number, { x: number; y: number }>>();

	constructor(
		private readonly _scene: Scene,
		private readonly _engine: Engine,
	) {
		this.follow();
		_engine.onInputElementChangedObservable.add(this.follow);
	}

	/** Listens on the engine's current input element. */
	readonly follow = (): void => {
		this._listening.abort();
		this._listening = new AbortController();
		this._element = this._engine.inputElement;
		// In the capture phase, so that observers who stop a tap also stop the page's own listeners on the same element.
		const options = { capture: true, signal: this._listening.signal };
		this._element?.addEventListener("pointermove", this._change, options);
		this._element?.addEventListener("pointerdown", this._down, options);
		this._element?.addEventListener("pointerup", this._up, options);
		this._element?.addEventListener("pointercancel", ({ pointerId }) => this._presses.delete(pointerId), options);
	};

	dispose(): void {
		this._listening.abort();
		this._engine.onInputElementChangedObservable.remove(this.follow);
	}

	private readonly _move = (event: PointerEvent): void => {
		const { _engine: engine } = this;
		// A locked pointer stays where it was, but the player aims with the middle of the picture.
		const { x, y } = engine.isPointerLocked
			? { x: (engine.getRenderWidth() * engine.hardwareScalingLevel) / 2, y: (engine.getRenderHeight() * engine.hardwareScalingLevel) / 2 }
			: readPointerPosition(event, this._element!, engine);
		this._scene.pointerX = x;
		this._scene.pointerY = y;
	};

	/** While one button is down, browsers tell of others as movements. */
	private readonly _change = (event: PointerEvent): void => {
		if (event.button < 0) {
			this._move(event);
		} else if (event.buttons & (buttonMasks[event.button] ?? 0)) {
			this._down(event);
		} else {
			this._up(event);
		}
	};

	private readonly _down = (event: PointerEvent): void => {
		this._move(event);
		const presses = this._presses.get(event.pointerId) ?? new Map();
		this._presses.set(event.pointerId, presses.set(event.button, { x: event.clientX, y: event.clientY }));
	};

	private readonly _up = (event: PointerEvent): void => {
		this._move(event);
		const presses = this._presses.get(event.pointerId);
		const press = presses?.get(event.button);
		presses?.delete(event.button);
		if (event.buttons === 0) {
			this._presses.delete(event.pointerId);
		}
		const scene = this._scene;
		if (!press || scene._isCovered || Math.hypot(event.clientX - press.x, event.clientY - press.y) > tapSlip) {
			return;
		}
		tap(scene, event);
	};
}

/** Whoever draws on top is asked first: the layers before the scene, the last one before the others. */
export function tap(scene: Scene, event: PointerEvent): void {
	const layers = scene.layers.filter(({ isEnabled }) => isEnabled).reverse();
	for (const layer of [...layers.filter(({ isBackground }) => !isBackground), ...layers.filter(({ isBackground }) => isBackground)]) {
		const answer = layer.answerTap?.(scene.pointerX, scene.pointerY);
		if (answer === "taken") {
			return;
		}
		if (answer === "covered") {
			break;
		}
	}
	if (scene.onPointerTapObservable.hasObservers()) {
		const pickInfo = scene.pickOnPointerUp ? scene.pick(scene.pointerX, scene.pointerY) : null;
		scene.onPointerTapObservable.notify({ event, pickInfo });
	}
}
