import type { Engine } from "../../engine/index.ts";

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
 * Follows pointers that are pressed on an element, also beyond its edge. Under pointer lock every movement counts,
 * pressed or not. Events go on to the page's own listeners.
 */
export class DragTracker {
	readonly pressed = new Map<number, Pressed>();

	constructor(
		private readonly _engine: Engine,
		private readonly _onMove: (move: DragMove) => void,
	) {}

	listen(element: HTMLElement, signal: AbortSignal): void {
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
			// Made-up events have a pointer that can't be captured; they work without.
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
		// Made-up events move without a change of position, as locked pointers do.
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

/** Radians of rotation for a drag of one pixel, at a sensibility of 1. */
export const radiansPerPixel = 4;
