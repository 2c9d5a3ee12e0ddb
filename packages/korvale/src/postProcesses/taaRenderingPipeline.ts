import { CameraEffect } from "./cameraEffect.ts";

/** Temporal anti-aliasing: smooths edges by accumulating frames, each with the camera shifted by less than a pixel. */
export class TAARenderingPipeline extends CameraEffect {
	/** Frames until everything is smooth. */
	samples = 8;
	/** The least weight of each new frame. */
	factor = 0.05;
	/** Shows plain frames while the camera moves. */
	disableOnCameraMove = true;
	/** Looks for things where they were in the previous frame. */
	reprojectHistory = false;
	/** Drops what doesn't fit the new frame, and would stay behind as a ghost. */
	clampHistory = false;

	override getClassName(): string {
		return "TAARenderingPipeline";
	}
}
