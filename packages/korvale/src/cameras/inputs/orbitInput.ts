import type { ArcRotateCamera } from "../arcRotateCamera.ts";
import { ElementInput } from "./cameraInput.ts";
import { type DragMove, DragTracker, radiansPerPixel } from "./drag.ts";
import { pixelsPerNotch, readNotches } from "./mouseWheelInput.ts";
import { listenToWheel } from "./scrollingPage.ts";

/** Orbits by dragging, pans with the right button or Ctrl, and zooms by pinching with two fingers. */
export class OrbitPointersInput extends ElementInput {
	private _drag: DragTracker | null = null;

	override getClassName(): string {
		return "OrbitPointersInput";
	}

	override getSimpleName(): string {
		return "pointers";
	}

	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		const engine = this.camera!.getEngine();
		this._drag = new DragTracker(engine, (move) => this._move(move));
		this._drag.listen(element, signal);
		element.addEventListener("contextmenu", (event) => engine.leaveContextMenuAlone || this.consume(event), { signal });
	}

	protected override release(): void {
		this._drag?.pressed.clear();
	}

	private _move({ dx, dy, button, event }: DragMove): void {
		const camera = this.camera as ArcRotateCamera; // only orbiting cameras have this input
		this.consume(event);
		if (this._drag!.pressed.size === 2) {
			this._pinch(camera, event);
		} else if (button === 2 || event.ctrlKey) {
			camera.pan(dx, dy);
		} else {
			camera.cameraRotation.x -= (dy * radiansPerPixel) / Math.max(1, camera.angularSensibilityY);
			camera.cameraRotation.y -= (dx * radiansPerPixel) / Math.max(1, camera.angularSensibilityX);
		}
	}

	private _pinch(camera: ArcRotateCamera, event: PointerEvent): void {
		const own = this._drag!.pressed.get(event.pointerId)!;
		const other = [...this._drag!.pressed.values()].find((pointer) => pointer !== own)!;
		const before = Math.hypot(own.x - other.x, own.y - other.y);
		const after = Math.hypot(event.clientX - other.x, event.clientY - other.y);
		if (before > 0 && after > 0) {
			camera.zoom(before / after);
		}
	}
}

/** Zooms an orbiting camera. */
export class OrbitWheelInput extends ElementInput {
	override getClassName(): string {
		return "OrbitWheelInput";
	}

	override getSimpleName(): string {
		return "mousewheel";
	}

	protected override listen(element: HTMLElement, signal: AbortSignal): void {
		const camera = this.camera as ArcRotateCamera; // only orbiting cameras have this input
		const zoom = (event: WheelEvent) => {
			// Two fingers that spread on a trackpad come as a wheel with Ctrl, by the hundredth part of the magnification's logarithm. A real
			// wheel with Ctrl has whole notches.
			const isPinch = event.ctrlKey && Math.abs(event.deltaY) < pixelsPerNotch / 2;
			camera.zoom(isPinch ? Math.exp(event.deltaY / 100) : (1 + camera.wheelDeltaPercentage) ** readNotches(event));
			this.consume(event);
		};
		listenToWheel(element, signal, zoom);
	}
}
