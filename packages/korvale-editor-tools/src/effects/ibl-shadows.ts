/*
 * Describes how IBL shadows are made for a camera and which settings are exposed as fields.
 */
import { IblShadowsRenderPipeline } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

export const iblShadowsKind: EffectKind<IblShadowsRenderPipeline> = {
	key: "iblShadowsRenderPipeline",
	className: "IblShadowsRenderPipeline",
	make(scene, camera) {
		// The starting values cover the same four names that the fields list.
		const settings = { resolutionExp: 7, sampleDirections: 2, shadowRemanence: 0.8, shadowOpacity: 1 };
		const pipeline = new IblShadowsRenderPipeline("iblShadowsPipeline", scene, settings, [camera]);
		pipeline.addShadowReceivingMaterial();
		return pipeline;
	},
	fields: sameNames("resolutionExp", "sampleDirections", "shadowRemanence", "shadowOpacity"),
};
