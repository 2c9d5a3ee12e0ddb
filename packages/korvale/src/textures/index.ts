import "./loadPictures.ts";

export * from "./baseTexture.ts";
export * from "./colorGradingTexture.ts";
export * from "./cubeTexture.ts";
export { EncodeEnvironment } from "./environmentFile.ts";
export * from "./internalTexture.ts";
export * from "./options.ts";
export * from "./panoramaCubeTextures.ts";
export * from "./rawTexture.ts";
export * from "./renderTargetTexture.ts";
export * from "./texture.ts";
export * from "./textureParsing.ts";
export * from "./uvMatrix.ts";
