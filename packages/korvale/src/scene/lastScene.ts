import type { Scene } from "./scene.ts";

/** The latest scene that isn't disposed. Mesh builders use it when they are called without a scene. */
export const lastScene: { current: Scene | null } = { current: null };
