import { defaultPipelineKind } from "korvale-editor-tools";
import { EditedEffect } from "./camera-effects.ts";

export const defaultPipeline = new EditedEffect(defaultPipelineKind);

export const getDefaultRenderingPipeline = defaultPipeline.get;
export const disposeDefaultRenderingPipeline = defaultPipeline.dispose;
export const createDefaultRenderingPipeline = defaultPipeline.create;
export const serializeDefaultRenderingPipeline = defaultPipeline.serialize;
export const parseDefaultRenderingPipeline = defaultPipeline.parse;
export const defaultPipelineCameraConfigurations = defaultPipeline.configurations;
