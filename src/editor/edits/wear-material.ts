import type { AbstractMesh, Material } from "korvale";
import { isMesh } from "../../tools/guards/nodes.ts";

/** When the file of a material has changed, the scene has another one in its place, with the same number. */
export function findCurrent(material: Material | null): Material | null {
	const isCurrent = ({ uniqueId }: Material) => uniqueId === material?.uniqueId;
	return (material?.isDisposed && material.getScene().materials.find(isCurrent)) || material;
}

/** A step of an edit: a mesh that is gone takes nothing. Its levels of detail wear the same, as they do when the scene is opened. */
export function wearMaterial(mesh: AbstractMesh, material: Material | null): void {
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
