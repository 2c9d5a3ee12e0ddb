import type { AbstractMesh, PlainRecord } from "korvale";
import { isCollisionMesh } from "../../tools/guards/nodes.ts";
import { writeUnfadedLook } from "../../tools/mesh/faded-meshes.ts";
import { getCollisionMeshFor } from "./collision.ts";

/** Games see a mesh as it is without the pointer over it. It collides by its simple shape, if it has one. */
export function completeMeshForGame(mesh: AbstractMesh, record: PlainRecord): void {
	writeUnfadedLook(mesh, record);
	const isShape = isCollisionMesh(mesh);
	const instances: PlainRecord[] = record.instances ?? [];
	if (!isShape && !getCollisionMeshFor(mesh)) {
		// The switch of an instance is its source's. Some have a value of their own, from older versions and scripts.
		for (const instance of instances) {
			instance.checkCollisions ||= mesh.checkCollisions;
		}
		return;
	}
	if (isShape) {
		// It is seen in the editor only.
		delete record.materialId;
		delete record.materialUniqueId;
	}
	for (const entry of [record, ...instances]) {
		entry.checkCollisions = isShape;
		if (!isShape) {
			entry.isPickable = false;
		}
	}
}
