/*
 * Describes screen space reflections for a camera. A new pipeline is attached to that camera
 * alone, and the fields name its settings; where a field's key differs from the name on the
 * pipeline, property gives the real one.
 */
import { SSRRenderingPipeline } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

export const ssrKind: EffectKind<SSRRenderingPipeline> = {
	key: "ssrRenderingPipeline",
	className: "SSRRenderingPipeline",
	make(scene, camera) {
		const pipeline = new SSRRenderingPipeline("SSRRenderingPipeline", scene, [camera]);
		// The only listed field set here; the others start with the pipeline's own values.
		pipeline.samples = 1;
		return pipeline;
	},
	fields: [
		{ key: "samples", isOnlyWritten: true },
		...sameNames("step", "thickness", "strength", "reflectionSpecularFalloffExponent", "maxSteps", "maxDistance"),
		...sameNames("roughnessFactor", "reflectivityThreshold"),
		// Misspelt, but existing files have it.
		{ key: "blurDispersionStrehgth", property: "blurDispersionStrength" },
		...sameNames("clipToFrustum", "enableSmoothReflections", "enableAutomaticThicknessComputation"),
		...sameNames("attenuateFacingCamera", "attenuateScreenBorders", "attenuateIntersectionDistance", "attenuateBackfaceReflection"),
		...sameNames("blurDownsample", "selfCollisionNumSkip", "ssrDownsample", "backfaceDepthTextureDownsample"),
	],
};
