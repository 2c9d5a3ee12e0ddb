import type { AbstractMesh, PlainRecord } from "korvale";
import { isCollisionMesh } from "../../tools/guards/nodes.ts";
import { leaveOutPassingLook } from "../../tools/mesh/passing-look.ts";
import { getCollisionMeshFor } from "./collision.ts";

/** Games see a mesh as it is without the pointer over it. It collides by its simple shape, if it has one. */
export function completeMeshForGame(mesh: AbstractMesh, record: PlainRecord): void {
	leaveOutPassingLook(mesh, record);
	const isShape = isCollisionMesh(mesh);
	if (!isShape && !getCollisionMeshFor(mesh)) {
		return;
	}
	if (isShape) {
		// It is seen in the editor only.
		delete record.materialId;
		delete record.materialUniqueId;
	}
	for (const own of [record, ...(record.instances ?? [])]) {
		own.checkCollisions = isShape;
		if (!isShape) {
			own.isPickable = false;
		}
	}
}
