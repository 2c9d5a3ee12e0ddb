import { Vector3 } from "../../maths/vector3.ts";
import type { FreeCamera } from "../freeCamera.ts";
import { ElementInput } from "./cameraInput.ts";
import { IsInScrollingPage } from "./scrollingPage.ts";

/** Units per second at speed 1. */
export const unitsPerSpeed = 5;

/** Characters up to "(" have the same codes as the arrow keys and their neighbours, which take precedence. */
const lastNamedKey = 40;

/** A camera's lists may contain either code: that of the upper-case character, or the browser's own, which differs for "," or "ü". */
function readKeyCodes({ key, keyCode }: KeyboardEvent): number[] {
	const character = key?.length === 1 ? key.toUpperCase().charCodeAt(0) : 0;
	return keyCode && character <= lastNamedKey ? [keyCode] : [keyCode, character];
}

/** With Shift, the character of a held key changes. */
const readKeyCode = ({ code, keyCode, key }: KeyboardEvent) => code || String(keyCode || key?.toUpperCase());

/** Moves a free camera by six lists of keys. */
export class KeyboardInput extends ElementInput {
	/** Physical key → the codes that it had when it was pressed. */
	private readonly _pressed = new Map<string, number[]>();

	override getClassName(): string {
		return "KeyboardInput";
	}

	override getSimpleName(): string {
		return "keyboard";
	}

	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		MakeFocusable(element, signal);
		element.addEventListener("keydown", (event) => this._keyDown(event), { signal });
		// A key may be released after the focus has moved elsewhere.
		const page = element.ownerDocument.defaultView ?? window;
		page.addEventListener("keyup", (event) => this._keyUp(event), { signal, capture: true });
		page.addEventListener("blur", () => this._pressed.clear(), { signal });
		element.addEventListener("blur", () => this._pressed.clear(), { signal });
	}

	protected override release(): void {
		this._pressed.clear();
	}

	private _keyDown(event: KeyboardEvent): void {
		const codes = readKeyCodes(event);
		if (event.ctrlKey || event.metaKey || !this._directions().some(([keys]) => codes.some((code) => keys.includes(code)))) {
			return;
		}
		this._pressed.set(readKeyCode(event), codes);
		this.consume(event);
	}

	private _keyUp(event: KeyboardEvent): void {
		if (event.key === "Meta") {
			// On some systems, there is no event for keys that are released while this one is held.
			this._pressed.clear();
		}
		this._pressed.delete(readKeyCode(event));
	}

	private _directions(): [keys: number[], x: number, y: number, z: number][] {
		const camera = this.camera as FreeCamera; // only free cameras have this input
		return [
			[camera.keysUp, 0, 0, 1],
			[camera.keysDown, 0, 0, -1],
			[camera.keysLeft, -1, 0, 0],
			[camera.keysRight, 1, 0, 0],
			[camera.keysUpward, 0, 1, 0],
			[camera.keysDownward, 0, -1, 0],
		];
	}

	checkInputs(): void {
		if (this._pressed.size === 0) {
			return;
		}
		const camera = this.camera as FreeCamera;
		const direction = new Vector3();
		const pressed = [...this._pressed.values()].flat();
		for (const [keys, x, y, z] of this._directions()) {
			if (keys.some((key) => pressed.includes(key))) {
				direction.addInPlace(new Vector3(x, y, z));
			}
		}
		const distance = (camera.speed * unitsPerSpeed * camera.getScene().deltaTime) / 1000;
		camera.cameraDirection.addInPlace(camera.toParentSpace(direction.normalize()).scaleInPlace(distance));
	}
}

/** Nothing has the focus, neither in this page nor in those around it, if it is in a frame. */
export function IsFocusFree({ activeElement, body, defaultView }: Document): boolean {
	const frame = defaultView?.frameElement;
	const isFree = !activeElement || activeElement === body;
	return isFree && (!frame || frame.ownerDocument.activeElement === frame || IsFocusFree(frame.ownerDocument));
}

/** An element only receives keys while it has the focus, so it is focused on a press, and immediately if nothing else has the focus. */
export function MakeFocusable(element: HTMLElement, signal: AbortSignal): void {
	if (element.tabIndex < 0) {
		element.tabIndex = 0;
		element.style.outline = "none";
	}
	element.addEventListener("pointerdown", () => element.focus({ preventScroll: true }), { signal });
	if (IsFocusFree(element.ownerDocument) && !IsInScrollingPage(element)) {
		element.focus({ preventScroll: true });
	}
}
