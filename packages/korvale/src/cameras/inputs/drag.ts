import type { Engine } from "../../engine/index.ts";
import { IsInScrollingPage } from "./scrollingPage.ts";

export interface DragMove {
	dx: number;
	dy: number;
	button: number;
	event: PointerEvent;
}

interface Pressed {
	x: number;
	y: number;
	button: number;
}

/**
 * Follows pointers that are pressed on an element, even outside of it. With pointer lock, every movement counts, pressed or not.
 * Events still reach the page's own listeners.
 */
export class DragTracker {
	readonly pressed = new Map<number, Pressed>();

	constructor(
		private readonly _engine: Engine,
		private readonly _onMove: (move: DragMove) => void,
	) {}

	listen(element: HTMLElement, signal: AbortSignal): void {
		// Otherwise, the browser scrolls after some millimetres, and the drag of a finger ends.
		element.style.touchAction ||= IsInScrollingPage(element) ? "pan-y" : "none";
		element.addEventListener("pointerdown", (event) => this._down(event, element), { signal });
		element.addEventListener("pointermove", (event) => this._move(event), { signal });
		for (const type of ["pointerup", "pointercancel", "lostpointercapture"] as const) {
			element.addEventListener(type, (event) => this.pressed.delete(event.pointerId), { signal });
		}
	}

	private _down(event: PointerEvent, element: HTMLElement): void {
		this.pressed.set(event.pointerId, { x: event.clientX, y: event.clientY, button: event.button });
		try {
			element.setPointerCapture(event.pointerId);
		} catch {
			// The pointer of a synthetic event can't be captured, but dragging works without it.
		}
	}

	private _move(event: PointerEvent): void {
		const pressed = this.pressed.get(event.pointerId);
		const isLocked = this._engine.isPointerLocked;
		if (!pressed && !isLocked) {
			return;
		}
		let dx = event.movementX;
		let dy = event.movementY;
		// Synthetic events can have a movement without a change of position, like those of locked pointers.
		if (pressed && !isLocked && (event.clientX !== pressed.x || event.clientY !== pressed.y)) {
			dx = event.clientX - pressed.x;
			dy = event.clientY - pressed.y;
		}
		if (dx !== 0 || dy !== 0) {
			this._onMove({ dx, dy, button: pressed?.button ?? 0, event });
		}
		if (pressed) {
			pressed.x = event.clientX;
			pressed.y = event.clientY;
		}
	}
}

/** The rotation in radians for one pixel of dragging, at a sensibility of 1. */
export const radiansPerPixel = 4;
