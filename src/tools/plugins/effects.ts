// The edited scene's effects under the names that plug-ins know. The editor itself uses `rendering/edited-effects.ts`.

import type { AbstractMesh, VolumetricLightScatteringPostProcess } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { defaultPipeline, lightScattering, motionBlur, ssao, ssr } from "../rendering/edited-effects.ts";

/**
 * The methods are taken off `ssao` once, when this module loads, and plug-ins call them without
 * it, so they have to work without `this`.
 */
export const {
	get: getSSAO2RenderingPipeline,
	dispose: disposeSSAO2RenderingPipeline,
	create: createSSAO2RenderingPipeline,
	serialize: serializeSSAO2RenderingPipeline,
	parse: parseSSAO2RenderingPipeline,
	configurations: ssaoRenderingPipelineCameraConfigurations,
} = ssao;

/**
 * The same six members as above, under the names for `ssr`. An export keeps the value that its
 * member had at load: changes inside the `configurations` object reach plug-ins, but putting
 * another object on `ssr` would not.
 */
export const {
	get: getSSRRenderingPipeline,
	dispose: disposeSSRRenderingPipeline,
	create: createSSRRenderingPipeline,
	serialize: serializeSSRRenderingPipeline,
	parse: parseSSRRenderingPipeline,
	configurations: ssrRenderingPipelineCameraConfigurations,
} = ssr;

export const {
	get: getMotionBlurPostProcess,
	dispose: disposeMotionBlurPostProcess,
	create: createMotionBlurPostProcess,
	serialize: serializeMotionBlurPostProcess,
	parse: parseMotionBlurPostProcess,
	configurations: motionBlurPostProcessCameraConfigurations,
} = motionBlur;

export const {
	get: getDefaultRenderingPipeline,
	dispose: disposeDefaultRenderingPipeline,
	create: createDefaultRenderingPipeline,
	serialize: serializeDefaultRenderingPipeline,
	parse: parseDefaultRenderingPipeline,
	configurations: defaultPipelineCameraConfigurations,
} = defaultPipeline;

/**
 * `create` is missing from this list because the function below wraps it to accept a mesh.
 */
export const {
	get: getVLSPostProcess,
	dispose: disposeVLSPostProcess,
	serialize: serializeVLSPostProcess,
	parse: parseVLSPostProcess,
	configurations: vlsPostProcessCameraConfigurations,
} = lightScattering;

/** Without a mesh the rays come from the first one of the scene. */
export function createVLSPostProcess(editor: EditorWindow, mesh?: AbstractMesh | null): VolumetricLightScatteringPostProcess {
	const effect = lightScattering.create(editor);
	// Both null and undefined keep the mesh that `create` has chosen, so the effect has to exist
	// before this line can fall back on it.
	effect.mesh = mesh ?? effect.mesh;
	return effect;
}
