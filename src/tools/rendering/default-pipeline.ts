/*
 * Publishes the members of one cached access object under names of their own; the functions can be
 * passed around freely, since they are arrow functions that keep their instance.
 */
import { defaultPipelineKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const defaultPipeline = editedEffectOf(defaultPipelineKind);

export const getDefaultRenderingPipeline = defaultPipeline.get;
export const disposeDefaultRenderingPipeline = defaultPipeline.dispose;
export const createDefaultRenderingPipeline = defaultPipeline.create;
export const serializeDefaultRenderingPipeline = defaultPipeline.serialize;
export const parseDefaultRenderingPipeline = defaultPipeline.parse;
export const defaultPipelineCameraConfigurations = defaultPipeline.configurations;
