import type { Camera, Scene } from "korvale";
import { findOwn } from "./contents.ts";

const chosen = new WeakMap<Scene, string>();

/**
 * Games start with the camera that the viewport used last, except for the editor's own. It is stored in the project, so that
 * everybody who exports the game gets the same one.
 */
export function chooseGameCamera(scene: Scene, id: string): void {
	chosen.set(scene, id);
}

export const isGameCamera = (scene: Scene, id: string): boolean => chosen.get(scene) === id;

/** Null if no camera was chosen, or it was removed. */
export const getGameCamera = (scene: Scene): Camera | null => findOwn(scene, "cameras", "id", chosen.get(scene));
