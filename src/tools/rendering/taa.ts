import { taaKind } from "korvale-editor-tools";
import { EditedEffect } from "./camera-effects.ts";

export const taa = new EditedEffect(taaKind);

export const getTAARenderingPipeline = taa.get;
export const disposeTAARenderingPipeline = taa.dispose;
export const createTAARenderingPipeline = taa.create;
export const serializeTAARenderingPipeline = taa.serialize;
export const parseTAARenderingPipeline = taa.parse;
export const taaPipelineCameraConfigurations = taa.configurations;
