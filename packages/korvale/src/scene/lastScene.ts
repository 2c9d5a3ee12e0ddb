import type { Scene } from "./scene.ts";

/** The scene made last that still lives: where builders put a mesh when they are given no scene. */
export const lastScene: { current: Scene | null } = { current: null };
