/*
 * Offers the SSAO effect of the viewport's camera as plain functions; disposing also marks it as
 * off, so the camera's entry then holds null.
 */
import { ssaoKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const ssao = editedEffectOf(ssaoKind);

export const getSSAO2RenderingPipeline = ssao.get;
export const disposeSSAO2RenderingPipeline = ssao.dispose;
export const createSSAO2RenderingPipeline = ssao.create;
export const serializeSSAO2RenderingPipeline = ssao.serialize;
export const parseSSAO2RenderingPipeline = ssao.parse;
export const ssaoRenderingPipelineCameraConfigurations = ssao.configurations;
