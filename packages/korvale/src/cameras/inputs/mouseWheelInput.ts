import { Vector3 } from "../../maths/vector3.ts";
import type { TargetCamera } from "../targetCamera.ts";
import { ElementInput } from "./cameraInput.ts";
import { unitsPerSpeed } from "./keyboardInput.ts";
import { listenToWheel } from "./scrollingPage.ts";

/** Pixels of scrolling for one notch of a wheel. */
export const pixelsPerNotch = 100;
const pixelsPerLine = 33;

export function readNotches(event: WheelEvent): number {
	// With Shift, browsers scroll sideways.
	const delta = event.shiftKey && event.deltaY === 0 ? event.deltaX : event.deltaY;
	return (delta * (event.deltaMode === WheelEvent.DOM_DELTA_LINE ? pixelsPerLine : 1)) / pixelsPerNotch;
}

/** Moves a camera forward and backward. One notch is as far as a tenth of a second of walking. */
export class MouseWheelInput extends ElementInput {
	override getClassName(): string {
		return "MouseWheelInput";
	}

	override getSimpleName(): string {
		return "mousewheel";
	}

	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		const camera = this.camera as TargetCamera; // only cameras that can be aimed have this input
		const move = (event: WheelEvent) => {
			const distance = -readNotches(event) * camera.speed * unitsPerSpeed * 0.1;
			camera.cameraDirection.addInPlace(camera.toParentSpace(Vector3.Forward()).scaleInPlace(distance));
			this.consume(event);
		};
		listenToWheel(element, signal, move);
	}
}
