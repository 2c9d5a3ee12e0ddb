import "./loadTextures.ts";

export { BaseTexture, type TextureOwner } from "./baseTexture.ts";
export * from "./colorGradingTexture.ts";
export * from "./cubeTexture.ts";
export * from "./dynamicTexture.ts";
export { EncodeEnvironment } from "./environmentFile.ts";
export * from "./internalTexture.ts";
export * from "./options.ts";
export * from "./panoramaCubeTextures.ts";
export * from "./rawTexture.ts";
export * from "./renderTargetTexture.ts";
export * from "./texture.ts";
export { DefaultTextureParser, TextureParsing } from "./textureParsing.ts";
