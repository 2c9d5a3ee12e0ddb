import type { AbstractMesh } from "korvale";
import { isCollisionMesh } from "../../tools/guards/nodes.ts";

/** The shape that stands for a mesh in collision tests. There is at most one. */
export function getCollisionMeshFor(mesh: AbstractMesh) {
	return mesh.getChildren().find(isCollisionMesh);
}
