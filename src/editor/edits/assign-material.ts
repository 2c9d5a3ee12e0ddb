import type { AbstractMesh, Material } from "korvale";
import { isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { isMaterialUsed } from "../../tools/material/in-use.ts";
import { findOwn } from "../../tools/scene/contents.ts";

/** How many undo steps can assign each material again. Materials that came with the scene are kept by it, too. */
const holders = new WeakMap<Material, number>();

/** A removed mesh may use it, and undo can bring that back. */
export function keepWithScene(material: Material): void {
	if (!holders.has(material)) {
		holders.set(material, 1);
	}
}

/**
 * For an undo step that assigns the material. Call it before the step is recorded, since recording may discard others that refer
 * to the same material. Call the result when the step is discarded: it disposes a material that nothing uses or refers to any
 * more.
 */
export function holdMaterial(material: Material): () => void {
	holders.set(material, (holders.get(material) ?? 0) + 1);
	return () => {
		const left = holders.get(material)! - 1; // counted above
		holders.set(material, left);
		if (left === 0 && !isMaterialUsed(material)) {
			material.dispose();
		}
	};
}

/** After a change of its file, a material may have been replaced by another one with the same id. */
export function findCurrent(material: Material | null): Material | null {
	return (material?.isDisposed && findOwn(material.getScene(), "materials", "uniqueId", material.uniqueId)) || material;
}

/** For undo steps: a mesh that is gone is skipped. Levels of detail get the same material, as they do when the scene is opened. */
export function assignMaterial(target: AbstractMesh, material: Material | null): void {
	// An instance uses the material of its source.
	const mesh = isInstancedMesh(target) ? target.sourceMesh : target;
	if (mesh.isDisposed()) {
		return;
	}
	mesh.material = findCurrent(material);
	for (const { mesh: level } of isMesh(mesh) ? mesh.getLODLevels() : []) {
		if (level) {
			level.material = mesh.material;
		}
	}
}
