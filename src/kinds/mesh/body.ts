import { type AbstractMesh, PhysicsShapeType, type TransformNode } from "korvale";
import { parsePhysicsAggregate, type SerializedPhysicsAggregate } from "korvale-editor-tools";
import { isInstancedMesh, isMesh } from "../../tools/guards/nodes.ts";
import { getCollisionMeshFor } from "./collision.ts";
import type { CollisionMeshType } from "./collision-mesh.ts";

const shapesOfPrimitives: Record<string, PhysicsShapeType> = {
	Box: PhysicsShapeType.BOX,
	Ground: PhysicsShapeType.BOX,
	Sphere: PhysicsShapeType.SPHERE,
};

const shapesOfColliders: Record<CollisionMeshType, PhysicsShapeType> = {
	cube: PhysicsShapeType.BOX,
	sphere: PhysicsShapeType.SPHERE,
	capsule: PhysicsShapeType.CAPSULE,
	lod: PhysicsShapeType.MESH,
	none: PhysicsShapeType.MESH,
};

/** The shape that suits a mesh, as long as nobody has chosen another. */
export function getPhysicsShapeForMesh(mesh: AbstractMesh): PhysicsShapeType {
	const source = isInstancedMesh(mesh) ? mesh.sourceMesh : mesh;
	const ofPrimitive = shapesOfPrimitives[source.metadata?.type];
	const collider = isMesh(source) ? getCollisionMeshFor(source) : undefined;
	return ofPrimitive ?? shapesOfColliders[collider?.type ?? "none"];
}

/** Gives a node of the edited scene the body that a record describes. The body never moves it. */
export function createBody(node: TransformNode, record: SerializedPhysicsAggregate): void {
	parsePhysicsAggregate(node, record).body.disableSync = true;
}
