import type { Stage } from "../frame/picture.ts";
import { AirDrawing } from "./air/airDrawing.ts";
import { DefaultPipelineDrawing } from "./defaultPipeline/defaultPipelineDrawing.ts";
import type { EffectDrawing } from "./effectDrawing.ts";
import { ScatteringDrawing } from "./scattering/scatteringDrawing.ts";

/** By class name of the effect. */
export const effectKinds: Record<string, (stage: Stage) => EffectDrawing<never>> = {
	DefaultRenderingPipeline: () => new DefaultPipelineDrawing(),
	VolumetricLightScatteringPostProcess: (stage) => new ScatteringDrawing(stage),
	VolumetricLightingRenderingPipeline: (stage) => new AirDrawing(stage),
};
