/*
 * Offers the motion blur effect of the viewport's camera as plain functions; the camera is looked
 * up at each call, so they follow a change of camera.
 */
import { motionBlurKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const motionBlur = editedEffectOf(motionBlurKind);

export const getMotionBlurPostProcess = motionBlur.get;
export const disposeMotionBlurPostProcess = motionBlur.dispose;
export const createMotionBlurPostProcess = motionBlur.create;
export const serializeMotionBlurPostProcess = motionBlur.serialize;
export const parseMotionBlurPostProcess = motionBlur.parse;
export const motionBlurPostProcessCameraConfigurations = motionBlur.configurations;
