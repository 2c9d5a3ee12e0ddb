import type { AbstractMesh, Mesh, PlainRecord } from "korvale";
import { isCollisionMesh } from "../../tools/guards/nodes.ts";
import { writeUnfadedLook } from "../../tools/mesh/faded-meshes.ts";

/** Games see a mesh as it is without the pointer over it. Its simple shape, if it has one, collides while the mesh would. */
export function completeMeshForGame(mesh: AbstractMesh, record: PlainRecord): void {
	writeUnfadedLook(mesh, record);
	if ((mesh as Mesh)._masterMesh) {
		delete record.metadata?.physicsAggregate; // seen from far away, it would be an unseen wall
	}
	const isShape = isCollisionMesh(mesh);
	// Its mesh is missing if that one's file is damaged.
	const checkCollisions = (isShape ? (mesh.parent as AbstractMesh | null) : mesh)?.checkCollisions ?? false;
	if (isShape) {
		// It is seen in the editor only.
		delete record.materialId;
		delete record.materialUniqueId;
		record.checkCollisions = checkCollisions;
	}
	// The switch of an instance is its source's. Some have a value of their own, from older versions and scripts.
	for (const instance of (record.instances ?? []) as PlainRecord[]) {
		instance.checkCollisions ||= checkCollisions;
	}
}
