/*
 * Exports the one cached access object for the TAA effect.
 */
import { taaKind } from "korvale-editor-tools";
import { editedEffectOf } from "./camera-effects.ts";

export const taa = editedEffectOf(taaKind);
