export * from "./engineInstrumentation.ts";
export * from "./perfCounter.ts";
export * from "./sceneInstrumentation.ts";
