/*
 * Turns drags on the input element into pitch and yaw, queued in the camera's `cameraRotation`,
 * with a new tracker for each `listen` whose pressed pointers `release` forgets.
 */
import type { FreeCamera } from "../freeCamera.ts";
import { ElementInput } from "./cameraInput.ts";
import { DragTracker, radiansPerPixel } from "./drag.ts";

/** Rotates a free camera by dragging. */
export class MouseInput extends ElementInput {
	private _drag: DragTracker | null = null;

	override getClassName(): string {
		return "MouseInput";
	}

	override getSimpleName(): string {
		return "mouse";
	}

	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		const camera = this.camera as FreeCamera; // only free cameras have this input
		const engine = camera.getEngine();
		this._drag = new DragTracker(engine, ({ dx, dy, event }) => {
			// At the default sensibility of 1000, 250 pixels give 250 * 4 / 1000 = 1 radian. The
			// lower bound of 1 prevents a division by zero.
			const factor = radiansPerPixel / Math.max(1, camera.angularSensibility);
			camera.cameraRotation.x += dy * factor;
			camera.cameraRotation.y += dx * factor;
			this.consume(event);
		});
		this._drag.listen(element, signal);
		element.addEventListener("contextmenu", (event) => engine.leaveContextMenuAlone || this.consume(event), { signal });
	}

	protected override release(): void {
		this._drag?.pressed.clear();
	}
}
