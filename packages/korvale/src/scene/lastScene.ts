import type { Scene } from "./scene.ts";

/** Never the latest one. */
export const helperScenes = new WeakSet<Scene>();

/** The latest scene that isn't disposed. Mesh builders use it when they are called without a scene. */
export const lastScene: { current: Scene | null } = { current: null };
