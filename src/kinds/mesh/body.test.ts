/*
 * Checks which physics shape a mesh gets from its kind of primitive and its collider, both
 * directly and through an instance. Where the two disagree, the primitive wins: a Box with a
 * sphere collider stays BOX.
 */
import { type AbstractMesh, MeshBuilder, NullEngine, PhysicsShapeType, Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { getPhysicsShapeForMesh } from "./body.ts";
import { CollisionMesh, type CollisionMeshType } from "./collision-mesh.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const { BOX, SPHERE, CAPSULE, MESH } = PhysicsShapeType;

/** [kind of primitive, kind of collider, shape] */
const cases: [primitive: string | undefined, collider: CollisionMeshType | undefined, shape: PhysicsShapeType][] = [
	["Box", "sphere", BOX],
	["Ground", undefined, BOX],
	["Sphere", undefined, SPHERE],
	["Torus", undefined, MESH],
	["Capsule", "capsule", CAPSULE],
	[undefined, "cube", BOX],
	[undefined, "lod", MESH],
	[undefined, undefined, MESH],
];

test.each(cases)("a %s with a %s collider has shape %i, and its instances too", (type, collider, shape) => {
	const scene = new Scene(new NullEngine());
	const mesh = MeshBuilder.CreateBox("mesh", {}, scene);
	mesh.metadata = { type };
	if (collider) {
		// Setting the type is enough, as the choice of shape reads nothing else of the collider;
		// setType would build geometry as well.
		new CollisionMesh("collider", scene, mesh).type = collider;
	}
	expect([mesh, mesh.createInstance("instance")].map((mesh: AbstractMesh) => getPhysicsShapeForMesh(mesh))).toEqual([shape, shape]);
});
