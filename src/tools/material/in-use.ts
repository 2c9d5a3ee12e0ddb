import type { Material } from "korvale";
import { listShown, listUsedByUndone } from "../scene/contents.ts";
import { isTextureUsed } from "../texture/in-use.ts";

/** Whether a mesh, or a part of one, uses the material, or will after an undo, so that it must not be disposed. */
export const isMaterialUsed = (material: Material, usedByUndone = listUsedByUndone()): boolean =>
	usedByUndone.has(material) ||
	material.getBoundMeshes().length > 0 ||
	listShown(material.getScene(), "multiMaterials").some(({ subMaterials }) => subMaterials.includes(material));

/** With their textures, unless something else uses them. */
export function disposeUnusedMaterials(materials: readonly Material[], usedByUndone = listUsedByUndone()): void {
	const textures = new Set(materials.flatMap((material) => material.getActiveTextures()));
	// Owners come before what they own.
	for (const material of materials.toSorted((a, b) => Number("subMaterials" in b) - Number("subMaterials" in a))) {
		if (!isMaterialUsed(material, usedByUndone)) {
			material.dispose();
		}
	}
	for (const texture of textures) {
		if (!isTextureUsed(texture, usedByUndone)) {
			texture.dispose();
		}
	}
}
