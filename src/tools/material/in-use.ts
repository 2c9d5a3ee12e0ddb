import type { Material } from "korvale";
import { listShown, listUsedByUndone } from "../scene/contents.ts";

/** Whether a mesh, or a part of one, uses the material, or will after an undo, so that it must not be disposed. */
export const isMaterialUsed = (material: Material, usedByUndone = listUsedByUndone()): boolean =>
	usedByUndone.has(material) ||
	material.getBoundMeshes().length > 0 ||
	listShown(material.getScene(), "multiMaterials").some(({ subMaterials }) => subMaterials.includes(material));

export function disposeUnusedMaterial(material: Material): void {
	if (!isMaterialUsed(material)) {
		material.dispose();
	}
}
