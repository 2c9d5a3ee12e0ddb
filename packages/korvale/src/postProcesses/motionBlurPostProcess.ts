import type { Camera } from "../cameras/index.ts";
import type { Scene } from "../scene/index.ts";
import { CameraEffect } from "./cameraEffect.ts";

/** Blurs what has moved since the previous frame, along its velocity. */
export class MotionBlurPostProcess extends CameraEffect {
	/** Only kept for its records: there is no multisampling. */
	samples = 1;
	/** Off: only movements of the camera count. */
	isObjectBased = true;
	/** Length of the blur: 1 is as far as things have moved. */
	motionStrength = 1;
	/** Samples along the blur. */
	motionBlurSamples = 32;

	constructor(name: string, scene: Scene, camera: Camera) {
		super(name, scene, [camera]);
	}

	override getClassName(): string {
		return "MotionBlurPostProcess";
	}
}
