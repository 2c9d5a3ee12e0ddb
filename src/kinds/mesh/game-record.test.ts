/*
 * Checks what completeMeshForGame does to a record: it drops the physics body of a mesh used as a
 * level of detail, and brings the collision switch of instances in line with their source.
 */
import { type Mesh, MeshBuilder, NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { CollisionMesh } from "./collision-mesh.ts";
import { completeMeshForGame } from "./game-record.ts";

test("the body of a level of detail stays out of games", () => {
	const scene = new Scene(new NullEngine());
	const [wall, level] = ["wall", "level"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh];
	// This makes wall the master mesh of level, which is what the removal of the body goes by.
	wall.addLODLevel(100, level);
	const read = (mesh: Mesh) => {
		const record = { metadata: { physicsAggregate: {} } };
		completeMeshForGame(mesh, record);
		return Object.keys(record.metadata);
	};
	expect([wall, level].map(read)).toEqual([["physicsAggregate"], []]);
});

test.each([
	["on", { source: true }, [true, true, true]],
	["off again after it was copied", { source: false }, [false, false, true]],
	["left to a simple shape", { source: true, collider: "cube" }, [true, true, true]],
] as const)("copies of a wall collide as it does: %s", async (_, { source, ...shape }, expected) => {
	const scene = new Scene(new NullEngine());
	const wall = MeshBuilder.CreateBox("wall", {}, scene);
	wall.checkCollisions = true;
	wall.createInstance("copy");
	wall.createInstance("with a value of its own").checkCollisions = true;
	// Set again once the copies exist. With false, the plain copy must end up false like the wall,
	// while the one that was given true keeps it, as the source's value replaces only a falsy one.
	wall.checkCollisions = source;
	if ("collider" in shape) {
		await new CollisionMesh("collider", scene, wall).setType(shape.collider, wall);
	}
	const record = wall.serialize();
	completeMeshForGame(wall, record);
	const { checkCollisions, instances } = record;
	expect([checkCollisions, ...instances.map((own: typeof record) => own.checkCollisions)]).toEqual(expected);
});
