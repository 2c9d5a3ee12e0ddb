// The effects of the running scene. Code that creates effects registers them here, for scripts and the editor's inspector. Null:
// the scene doesn't have this effect.

import type {
	CameraEffect,
	DefaultRenderingPipeline,
	MotionBlurPostProcess,
	Scene,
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

/** Made here, it holds no scene. */
const listNone = (): readonly CameraEffect[] => [];
let listEffects = listNone;
/** Takes precedence, until others are shared. */
let registered: Partial<Record<keyof RunningEffects, CameraEffect | null>> = {};

function share(list: typeof listEffects) {
	listEffects = list;
	registered = {};
}

/** Replaces all effects by those of one camera. */
export const shareEffects = (effects: readonly CameraEffect[]): void => share(() => effects);

/**
 * From now on, the effects are those of the camera that is active when somebody asks. What it doesn't have is taken from the one that is
 * active now, or else from any other.
 */
export function shareEffectsOf(scene: Scene): void {
	const first = scene.activeCamera;
	const list = () => [scene.activeCamera, first, ...scene.cameras].flatMap((camera) => camera?.postProcesses ?? []);
	share(list);
	// A page that goes on without the game would otherwise keep all of its scene.
	scene.onDisposeObservable.addOnce(() => listEffects === list && share(listNone));
}

const getter =
	<K extends keyof RunningEffects>(name: K) =>
	(): RunningEffects[K] | null => {
		const effect = name in registered ? registered[name] : listEffects().find((one) => one.getClassName() === name);
		return (effect as RunningEffects[K] | undefined) ?? null; // of the class with this name
	};
const setter =
	<K extends keyof RunningEffects>(name: K) =>
	(effect: RunningEffects[K] | null | undefined): void => {
		registered[name] = effect ?? null;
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
