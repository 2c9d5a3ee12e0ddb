import type { Stage } from "../frame/picture.ts";
import { AirDrawing } from "./air/airDrawing.ts";
import { DefaultPipelineDrawing } from "./defaultPipeline/defaultPipelineDrawing.ts";
import type { EffectDrawing } from "./effectDrawing.ts";
import { GatheringDrawing } from "./movement/gatheringDrawing.ts";
import { MotionBlurDrawing } from "./movement/motionBlurDrawing.ts";
import { OcclusionDrawing } from "./occlusion/occlusionDrawing.ts";
import { ReflectionDrawing } from "./reflections/reflectionDrawing.ts";
import { ScatteringDrawing } from "./scattering/scatteringDrawing.ts";

/** By class name of the effect. */
export const effectKinds: Record<string, ((stage: Stage) => EffectDrawing<never>) | null> = {
	SSAO2RenderingPipeline: () => new OcclusionDrawing(),
	SSRRenderingPipeline: () => new ReflectionDrawing(),
	MotionBlurPostProcess: () => new MotionBlurDrawing(),
	DefaultRenderingPipeline: () => new DefaultPipelineDrawing(),
	VolumetricLightScatteringPostProcess: (stage) => new ScatteringDrawing(stage),
	VolumetricLightingRenderingPipeline: (stage) => new AirDrawing(stage),
	TAARenderingPipeline: () => new GatheringDrawing(),
	/** Drawn with the surfaces that it darkens: see surroundingsShadows. */
	IblShadowsRenderPipeline: null,
};
