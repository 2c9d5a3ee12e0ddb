import { taaKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const taa = editedEffectOf(taaKind);

export const getTAARenderingPipeline = taa.get;
export const disposeTAARenderingPipeline = taa.dispose;
export const createTAARenderingPipeline = taa.create;
export const serializeTAARenderingPipeline = taa.serialize;
export const parseTAARenderingPipeline = taa.parse;
export const taaPipelineCameraConfigurations = taa.configurations;
