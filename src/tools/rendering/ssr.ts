/*
 * Offers the SSR effect of the viewport's camera as plain functions, while its configurations are
 * asked with a camera and cover them all.
 */
import { ssrKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const ssr = editedEffectOf(ssrKind);

export const getSSRRenderingPipeline = ssr.get;
export const disposeSSRRenderingPipeline = ssr.dispose;
export const createSSRRenderingPipeline = ssr.create;
export const serializeSSRRenderingPipeline = ssr.serialize;
export const parseSSRRenderingPipeline = ssr.parse;
export const ssrRenderingPipelineCameraConfigurations = ssr.configurations;
