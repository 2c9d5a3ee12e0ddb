export * from "./cameraEffect.ts";
export * from "./defaultRenderingPipeline.ts";
export * from "./imageProcessing.ts";
