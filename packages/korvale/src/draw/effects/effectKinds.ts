import type { SceneContext } from "../frame/picture.ts";
import { VolumetricLightingPass } from "./air/airDrawing.ts";
import { DefaultPipelinePass } from "./defaultPipeline/defaultPipelineDrawing.ts";
import type { EffectPass } from "./effectDrawing.ts";
import { TaaPass } from "./movement/gatheringDrawing.ts";
import { MotionBlurPass } from "./movement/motionBlurDrawing.ts";
import { SsaoPass } from "./occlusion/occlusionDrawing.ts";
import { SsrPass } from "./reflections/reflectionDrawing.ts";
import { LightScatteringPass } from "./scattering/scatteringDrawing.ts";

/** By class name of the effect. */
export const effectKinds: Record<string, ((context: SceneContext) => EffectPass<never>) | null> = {
	SSAO2RenderingPipeline: () => new SsaoPass(),
	SSRRenderingPipeline: () => new SsrPass(),
	MotionBlurPostProcess: () => new MotionBlurPass(),
	DefaultRenderingPipeline: () => new DefaultPipelinePass(),
	VolumetricLightScatteringPostProcess: (context) => new LightScatteringPass(context),
	VolumetricLightingRenderingPipeline: (context) => new VolumetricLightingPass(context),
	TAARenderingPipeline: () => new TaaPass(),
	/** Drawn with the surfaces that it darkens: see surroundingsShadows. */
	IblShadowsRenderPipeline: null,
};
