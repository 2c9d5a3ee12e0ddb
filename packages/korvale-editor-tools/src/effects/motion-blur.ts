/*
 * Describes motion blur for a camera: how the effect is made and which settings are its fields.
 */
import { MotionBlurPostProcess } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

export const motionBlurKind: EffectKind<MotionBlurPostProcess> = {
	key: "motionBlurPostProcess",
	className: "MotionBlurPostProcess",
	make(scene, camera) {
		const effect = new MotionBlurPostProcess("MotionBlurPostProcess", scene, camera);
		// motionBlurSamples is the one listed field that keeps the effect's own value.
		Object.assign(effect, { samples: 1, motionStrength: 1, isObjectBased: true });
		return effect;
	},
	fields: [{ key: "samples", isKeptAtZero: true }, ...sameNames("isObjectBased", "motionStrength", "motionBlurSamples")],
};
