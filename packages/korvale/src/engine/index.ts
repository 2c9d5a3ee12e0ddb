export * from "./drawing.ts";
export * from "./engine.ts";
export * from "./nullEngine.ts";
export * from "./performanceMonitor.ts";
export * from "./textureLoading.ts";
