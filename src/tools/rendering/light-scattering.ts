/*
 * Offers the light scattering effect of the viewport's camera as plain functions over one cached
 * access object, and adds a way to create it for a chosen mesh.
 */
import type { AbstractMesh, VolumetricLightScatteringPostProcess } from "korvale";
import { lightScatteringKind } from "korvale-editor-tools";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { editedEffectOf } from "./camera-effects.ts";

export const lightScattering = editedEffectOf(lightScatteringKind);

export const getVLSPostProcess = lightScattering.get;
export const disposeVLSPostProcess = lightScattering.dispose;

/** Without a mesh the rays come from the first one of the scene. */
export function createVLSPostProcess(editor: EditorWindow, mesh?: AbstractMesh | null): VolumetricLightScatteringPostProcess {
	const effect = lightScattering.create(editor);
	// Creation has already chosen a mesh, so null or undefined keeps that one.
	effect.mesh = mesh ?? effect.mesh;
	return effect;
}

export const serializeVLSPostProcess = lightScattering.serialize;
export const parseVLSPostProcess = lightScattering.parse;
export const vlsPostProcessCameraConfigurations = lightScattering.configurations;
