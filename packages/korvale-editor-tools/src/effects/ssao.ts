/*
 * Describes SSAO for a camera: make builds a pipeline for that camera alone, and fields names its
 * settings.
 */
import { SSAO2RenderingPipeline } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

export const ssaoKind: EffectKind<SSAO2RenderingPipeline> = {
	key: "ssao2RenderingPipeline",
	className: "SSAO2RenderingPipeline",
	make(scene, camera) {
		const pipeline = new SSAO2RenderingPipeline("SSAO2RenderingPipeline", 1, scene, [camera]);
		// The other listed fields start with the pipeline's own values.
		pipeline.samples = 16;
		return pipeline;
	},
	fields: [
		...sameNames("radius", "totalStrength", "samples", "maxZ", "minZAspect", "epsilon"),
		{ key: "textureSamples", isOnlyWritten: true },
		...sameNames("bypassBlur", "bilateralSamples", "bilateralSoften", "bilateralTolerance", "expensiveBlur"),
	],
};
