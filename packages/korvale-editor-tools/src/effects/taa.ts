/*
 * Describes temporal antialiasing for a camera: how its pipeline is made and which settings are
 * fields.
 */
import { TAARenderingPipeline } from "korvale";
import { type EffectKind, sameNames } from "./effect-kind.ts";

export const taaKind: EffectKind<TAARenderingPipeline> = {
	key: "taaRenderingPipeline",
	className: "TAARenderingPipeline",
	make(scene, camera) {
		const pipeline = new TAARenderingPipeline("TAARenderingPipeline", scene, [camera]);
		// Antialiasing stays on while the camera moves; factor keeps the pipeline's own value.
		Object.assign(pipeline, { samples: 16, disableOnCameraMove: false, reprojectHistory: true, clampHistory: true });
		return pipeline;
	},
	fields: sameNames("factor", "samples", "clampHistory", "reprojectHistory", "disableOnCameraMove"),
};
