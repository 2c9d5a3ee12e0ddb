import type { AbstractMesh, Material } from "korvale";

/** When the file of a material has changed, the scene has another one in its place, with the same number. */
export function findCurrent(material: Material | null): Material | null {
	const isCurrent = ({ uniqueId }: Material) => uniqueId === material?.uniqueId;
	return (material?.isDisposed && material.getScene().materials.find(isCurrent)) || material;
}

/** A step of an edit: a mesh that is gone takes nothing. */
export function wearMaterial(mesh: AbstractMesh, material: Material | null): void {
	if (!mesh.isDisposed()) {
		mesh.material = findCurrent(material);
	}
}
