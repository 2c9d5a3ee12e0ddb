import type { Camera, Scene } from "korvale";
import { isEditorCamera } from "../guards/nodes.ts";
import { findOwn, listOwn } from "./contents.ts";

const chosen = new WeakMap<Scene, string>();

/**
 * Games start with the camera that the viewport used last, except for the editor's own. It is stored in the project, so that
 * everybody who exports the game gets the same one.
 */
export function chooseGameCamera(scene: Scene, id: string): void {
	chosen.set(scene, id);
}

export const isGameCamera = (scene: Scene, id: string): boolean => chosen.get(scene) === id;

/** There are several, and the game begins with the oldest one, since nobody has looked through any. */
export const isGameCameraOpen = (scene: Scene): boolean =>
	getGameCamera(scene) === null && listOwn(scene, "cameras").filter((camera) => !isEditorCamera(camera)).length > 1;

/** Null if no camera was chosen, or it was removed. */
export const getGameCamera = (scene: Scene): Camera | null => findOwn(scene, "cameras", "id", chosen.get(scene));
