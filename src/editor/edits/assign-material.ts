import type { AbstractMesh, Material } from "korvale";
import { isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { isMaterialUsed } from "../../tools/material/in-use.ts";
import { findOwn } from "../../tools/scene/contents.ts";

/** How many steps of the history can give each material to something. What came with the scene is held by that, too. */
const holders = new WeakMap<Material, number>();

/** A removed mesh may use it, which undo brings back. */
export function keepWithScene(material: Material): void {
	if (!holders.has(material)) {
		holders.set(material, 1);
	}
}

/**
 * For a step that gives the material: to be called before the step is recorded, which may end others that hold it. The result
 * is called once the step is lost, and ends what nobody holds or uses any more.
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

/** When the file of a material has changed, the scene has another one in its place, with the same number. */
export function findCurrent(material: Material | null): Material | null {
	return (material?.isDisposed && findOwn(material.getScene(), "materials", "uniqueId", material.uniqueId)) || material;
}

/** A step of an edit: a mesh that is gone takes nothing. Its levels of detail get the same, as they do when the scene is opened. */
export function assignMaterial(target: AbstractMesh, material: Material | null): void {
	// An instance looks as its source does.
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
