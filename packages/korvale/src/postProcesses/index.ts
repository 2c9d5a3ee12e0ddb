export * from "./cameraEffect.ts";
export * from "./defaultRenderingPipeline.ts";
export * from "./iblShadowsRenderPipeline.ts";
export * from "./imageProcessing.ts";
export * from "./volumetricLighting.ts";
export * from "./volumetricLightScatteringPostProcess.ts";
