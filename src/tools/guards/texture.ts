import type { BaseTexture, CubeTexture, HDRCubeTexture, Texture } from "korvale";
import * as engine from "korvale";
import { ofClass } from "./class-name.ts";

// Texture slots are often empty: an absent value is no texture.

export const isTexture = ofClass<Texture>("Texture");
export const isCubeTexture = ofClass<CubeTexture>("CubeTexture");
export const isHDRCubeTexture = ofClass<HDRCubeTexture>("HDRCubeTexture");
/** The texture that a GUI is drawn on. */
export const isAdvancedDynamicTexture = ofClass<BaseTexture>("AdvancedDynamicTexture");
/** The one kind that reports no name of its own. */
export const isColorGradingTexture = (value: unknown): value is engine.ColorGradingTexture => value instanceof engine.ColorGradingTexture;
