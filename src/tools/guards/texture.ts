import { type BaseTexture, ColorGradingTexture, type CubeTexture, type HDRCubeTexture, type Texture } from "korvale";
import { ofClass } from "./class-name.ts";

// Texture slots are often empty: an absent value is no texture.

export const isTexture = ofClass<Texture>("Texture");
export const isCubeTexture = ofClass<CubeTexture>("CubeTexture");
export const isHDRCubeTexture = ofClass<HDRCubeTexture>("HDRCubeTexture");
/** The texture that a GUI is drawn on. */
export const isAdvancedDynamicTexture = ofClass<BaseTexture>("AdvancedDynamicTexture");
/** The one kind that reports no name of its own. */
export const isColorGradingTexture = (value: unknown): value is ColorGradingTexture => value instanceof ColorGradingTexture;
