export { Engine, type EngineOptions, type EngineView } from "./engine.ts";
export { NullEngine } from "./nullEngine.ts";
export type { PerformanceMonitor } from "./performanceMonitor.ts";
export type { Renderer } from "./renderer.ts";
export type { TextureLoading } from "./textureLoading.ts";
