import type { BaseTexture } from "korvale";
import { listShown, listShownMaterials, listUsedByUndone } from "../scene/contents.ts";

/** Whether something in the scene shows the texture, or will after an undo, so that it must not end. */
export function isTextureUsed(texture: BaseTexture, usedByUndone = listUsedByUndone()): boolean {
	const scene = texture.getScene();
	if (!scene) {
		return false;
	}
	return (
		usedByUndone.has(texture) ||
		scene.environmentTexture === texture ||
		listShownMaterials(scene).some((material) => material.hasTexture(texture)) ||
		listShown(scene, "cameras").some(({ postProcesses }) => postProcesses.some((effect) => effect.hasTexture(texture))) ||
		listShown(scene, "particleSystems").some((system) => (system as { particleTexture?: unknown }).particleTexture === texture)
	);
}
