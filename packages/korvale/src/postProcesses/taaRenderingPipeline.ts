import { CameraEffect } from "./cameraEffect.ts";

/** Smooths edges by gathering several pictures, each taken from a little beside the last. */
export class TAARenderingPipeline extends CameraEffect {
	/** Pictures until everything is smooth. */
	samples = 8;
	/** The least part that each new picture has. */
	factor = 0.05;
	/** Shows plain pictures while the camera moves. */
	disableOnCameraMove = true;
	/** Looks for things where they were in the last picture. */
	reprojectHistory = false;
	/** Drops what doesn't fit the new picture, and would stay behind as a ghost. */
	clampHistory = false;

	override getClassName(): string {
		return "TAARenderingPipeline";
	}
}
