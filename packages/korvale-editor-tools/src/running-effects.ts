// The effects of the running scene. Code that creates effects registers them here, for scripts and the editor's inspector. Null:
// the scene doesn't have this effect.

import type {
	CameraEffect,
	DefaultRenderingPipeline,
	MotionBlurPostProcess,
	SSAO2RenderingPipeline,
	SSRRenderingPipeline,
	TAARenderingPipeline,
	VolumetricLightScatteringPostProcess,
} from "korvale";
import type { VolumetricLightingRenderingPipeline } from "./volumetric-lighting/pipeline.ts";

/** Class name → effect. */
interface RunningEffects {
	DefaultRenderingPipeline: DefaultRenderingPipeline;
	VolumetricLightScatteringPostProcess: VolumetricLightScatteringPostProcess;
	VolumetricLightingRenderingPipeline: VolumetricLightingRenderingPipeline;
	SSAO2RenderingPipeline: SSAO2RenderingPipeline;
	MotionBlurPostProcess: MotionBlurPostProcess;
	SSRRenderingPipeline: SSRRenderingPipeline;
	TAARenderingPipeline: TAARenderingPipeline;
}

let running: Partial<RunningEffects> = {};

/** Replaces all effects by those of one camera. */
export function shareEffects(effects: readonly CameraEffect[]): void {
	running = Object.fromEntries(effects.map((effect) => [effect.getClassName(), effect]));
}

const getter =
	<K extends keyof RunningEffects>(name: K) =>
	(): RunningEffects[K] | null =>
		running[name] ?? null;
const setter =
	<K extends keyof RunningEffects>(name: K) =>
	(effect: RunningEffects[K] | null | undefined): void => {
		running[name] = effect ?? undefined;
	};

export const getDefaultRenderingPipeline = getter("DefaultRenderingPipeline");
export const getSSAO2RenderingPipeline = getter("SSAO2RenderingPipeline");
export const getMotionBlurPostProcess = getter("MotionBlurPostProcess");
export const getSSRRenderingPipeline = getter("SSRRenderingPipeline");
export const getTAARenderingPipeline = getter("TAARenderingPipeline");
export const getVLSPostProcess = getter("VolumetricLightScatteringPostProcess");
export const getVolumetricLightingRenderingPipeline = getter("VolumetricLightingRenderingPipeline");

export const setDefaultRenderingPipelineRef = setter("DefaultRenderingPipeline");
export const setSSAO2RenderingPipelineRef = setter("SSAO2RenderingPipeline");
export const setMotionBlurPostProcessRef = setter("MotionBlurPostProcess");
export const setSSRRenderingPipelineRef = setter("SSRRenderingPipeline");
export const setTAARenderingPipelineRef = setter("TAARenderingPipeline");
export const setVLSPostProcessRef = setter("VolumetricLightScatteringPostProcess");
export const setVolumetricLightingRenderingPipelineRef = setter("VolumetricLightingRenderingPipeline");
