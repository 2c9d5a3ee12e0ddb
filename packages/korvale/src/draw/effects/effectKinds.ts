/*
 * Maps the class name of a camera effect to a function that makes the pass drawing it. Callers
 * must pair pass and effect by the same key, since the type `EffectPass<never>` accepts passes for
 * different effects without checking which one they get. A null entry means that the effect is
 * known but gets no pass here.
 */
import type { SceneContext } from "../frame/renderView.ts";
import { DefaultPipelinePass } from "./defaultPipeline/defaultPipelinePass.ts";
import type { EffectPass } from "./effectPass.ts";
import { LightScatteringPass } from "./lightScattering/lightScatteringPass.ts";
import { SsaoPass } from "./ssao/ssaoPass.ts";
import { SsrPass } from "./ssr/ssrPass.ts";
import { MotionBlurPass } from "./temporal/motionBlurPass.ts";
import { TaaPass } from "./temporal/taaPass.ts";
import { VolumetricLightingPass } from "./volumetric/volumetricLightingPass.ts";

/** By class name of the effect. */
export const effectKinds: Record<string, ((context: SceneContext) => EffectPass<never>) | null> = {
	SSAO2RenderingPipeline: () => new SsaoPass(),
	SSRRenderingPipeline: () => new SsrPass(),
	MotionBlurPostProcess: () => new MotionBlurPass(),
	DefaultRenderingPipeline: () => new DefaultPipelinePass(),
	// It needs the scene's context for the renderer and mesh groups, with which it draws the
	// emitter again.
	VolumetricLightScatteringPostProcess: (context) => new LightScatteringPass(context),
	VolumetricLightingRenderingPipeline: (context) => new VolumetricLightingPass(context),
	TAARenderingPipeline: () => new TaaPass(),
	/** Drawn with the surfaces that it darkens: see `iblShadows`. */
	IblShadowsRenderPipeline: null,
};
