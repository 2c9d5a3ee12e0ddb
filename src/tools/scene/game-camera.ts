import type { Camera, Scene } from "korvale";
import { findOwn } from "./contents.ts";

const chosen = new WeakMap<Scene, string>();

/**
 * Games begin with the camera that the viewport has looked through last, other than the editor's own. The project keeps it, so
 * that they do for everybody who makes them from it.
 */
export function chooseGameCamera(scene: Scene, id: string): void {
	chosen.set(scene, id);
}

/** Null when nobody has chosen one, or it is gone. */
export const getGameCamera = (scene: Scene): Camera | null => findOwn(scene, "cameras", "id", chosen.get(scene));
