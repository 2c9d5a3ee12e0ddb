import type { AbstractMesh, PlainRecord } from "korvale";
import { isCollisionMesh } from "../guards/nodes.ts";

// Meshes that are faded while the pointer rests on something in the editor. Saves, games and copies must use their real
// visibility.

/** The faded meshes, with their real visibility. */
const visibilities = new WeakMap<AbstractMesh, number>();

export function setFaded(mesh: AbstractMesh, isLookedThrough: boolean): void {
	if (isLookedThrough && !visibilities.has(mesh)) {
		visibilities.set(mesh, mesh.visibility);
		mesh.visibility = 0.35;
	} else if (!isLookedThrough && visibilities.has(mesh)) {
		mesh.visibility = getVisibility(mesh);
		visibilities.delete(mesh);
	}
}

export const getVisibility = (mesh: AbstractMesh): number => visibilities.get(mesh) ?? mesh.visibility;

/** Writes the real visibility into a mesh's record. */
export function writeUnfadedLook(mesh: AbstractMesh, record: PlainRecord): void {
	Object.assign(record, { renderOverlay: false, overlayAlpha: 1, overlayColor: [0, 0, 0], visibility: getVisibility(mesh) });
	for (const own of isCollisionMesh(mesh) ? [record, ...(record.instances ?? [])] : []) {
		own.isVisible = false;
	}
}
