import type { Geometry, Mesh } from "korvale";
import { giveNewIds } from "../new-ids.ts";

/** Gives a mesh another geometry with the ids of the former one, by which files name it. Clones of the mesh keep the former one. */
export function replaceGeometry(mesh: Mesh, geometry: Geometry): void {
	const former = mesh.geometry;
	if (former?.meshes.length === 1) {
		Object.assign(geometry, { id: former.id, uniqueId: former.uniqueId });
	} else {
		giveNewIds(geometry);
	}
	former?.releaseForMesh(mesh, true);
	geometry.applyToMesh(mesh);
}
