/*
 * Gathers the access objects of seven effects; they are cached by kind, so other modules that ask
 * for the same kind share the instance and its configurations.
 */
import { defaultPipelineKind, iblShadowsKind, lightScatteringKind, motionBlurKind, ssaoKind, ssrKind, taaKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const defaultPipeline = editedEffectOf(defaultPipelineKind);
export const iblShadows = editedEffectOf(iblShadowsKind);
export const lightScattering = editedEffectOf(lightScatteringKind);
export const motionBlur = editedEffectOf(motionBlurKind);
export const ssao = editedEffectOf(ssaoKind);
export const ssr = editedEffectOf(ssrKind);
export const taa = editedEffectOf(taaKind);
