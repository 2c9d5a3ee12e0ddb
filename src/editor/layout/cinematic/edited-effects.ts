/*
 * Passes the editor's present rendering effects to the references that the runtime package looks
 * up when a track targets an effect. Nothing is observed, so callers run this again right before
 * they look for a target.
 */
import {
	setDefaultRenderingPipelineRef,
	setMotionBlurPostProcessRef,
	setSSAO2RenderingPipelineRef,
	setSSRRenderingPipelineRef,
	setVLSPostProcessRef,
} from "korvale-editor-tools";
import { getDefaultRenderingPipeline } from "../../../tools/rendering/default-pipeline.ts";
import { getVLSPostProcess } from "../../../tools/rendering/light-scattering.ts";
import { getMotionBlurPostProcess } from "../../../tools/rendering/motion-blur.ts";
import { getSSAO2RenderingPipeline } from "../../../tools/rendering/ssao.ts";
import { getSSRRenderingPipeline } from "../../../tools/rendering/ssr.ts";

/** Hands the effects of the edited scene to the runtime package: tracks may move them. */
export function shareEditedEffects(): void {
	// Each getter is asked anew, so an effect that was replaced since the last call is replaced
	// here, too.
	setDefaultRenderingPipelineRef(getDefaultRenderingPipeline());
	setSSAO2RenderingPipelineRef(getSSAO2RenderingPipeline());
	setSSRRenderingPipelineRef(getSSRRenderingPipeline());
	setMotionBlurPostProcessRef(getMotionBlurPostProcess());
	setVLSPostProcessRef(getVLSPostProcess());
}
