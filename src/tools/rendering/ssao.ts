import { ssaoKind } from "korvale-editor-tools";
import { EditedEffect } from "./camera-effects.ts";

export const ssao = new EditedEffect(ssaoKind);

export const getSSAO2RenderingPipeline = ssao.get;
export const disposeSSAO2RenderingPipeline = ssao.dispose;
export const createSSAO2RenderingPipeline = ssao.create;
export const serializeSSAO2RenderingPipeline = ssao.serialize;
export const parseSSAO2RenderingPipeline = ssao.parse;
export const ssaoRenderingPipelineCameraConfigurations = ssao.configurations;
