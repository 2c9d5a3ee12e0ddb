// The camera effects of the running scene. Whoever builds them hands them over; scripts and the editor's inspector ask
// for them. Null: the scene has none.

interface RunningEffects {
	defaultRenderingPipeline: object;
	ssao2RenderingPipeline: object;
	motionBlurPostProcess: object;
	ssrRenderingPipeline: object;
	taaRenderingPipeline: object;
	vlsPostProcess: object;
	volumetricLightingRenderingPipeline: object;
}

const running: Partial<RunningEffects> = {};

const getter =
	<K extends keyof RunningEffects>(name: K) =>
	(): RunningEffects[K] | null =>
		running[name] ?? null;
const setter =
	<K extends keyof RunningEffects>(name: K) =>
	(effect: RunningEffects[K] | null | undefined): void => {
		running[name] = effect ?? undefined;
	};

export const getDefaultRenderingPipeline = getter("defaultRenderingPipeline");
export const getSSAO2RenderingPipeline = getter("ssao2RenderingPipeline");
export const getMotionBlurPostProcess = getter("motionBlurPostProcess");
export const getSSRRenderingPipeline = getter("ssrRenderingPipeline");
export const getTAARenderingPipeline = getter("taaRenderingPipeline");
export const getVLSPostProcess = getter("vlsPostProcess");
export const getVolumetricLightingRenderingPipeline = getter("volumetricLightingRenderingPipeline");

export const setDefaultRenderingPipelineRef = setter("defaultRenderingPipeline");
export const setSSAO2RenderingPipelineRef = setter("ssao2RenderingPipeline");
export const setMotionBlurPostProcessRef = setter("motionBlurPostProcess");
export const setSSRRenderingPipelineRef = setter("ssrRenderingPipeline");
export const setTAARenderingPipelineRef = setter("taaRenderingPipeline");
export const setVLSPostProcessRef = setter("vlsPostProcess");
export const setVolumetricLightingRenderingPipelineRef = setter("volumetricLightingRenderingPipeline");
