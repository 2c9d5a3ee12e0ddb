/*
 * Checks the shapes that stand for a mesh in collision tests: where they lie, how simple they are,
 * and what the scene holds while and after they are made. The tests share a scene and a source
 * mesh, both built anew before each test. Some put another mesh in the source variable first,
 * because createCollider reads it when called.
 */
import { type Mesh, MeshBuilder, NullEngine, Scene } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { getCollisionMeshFor } from "./collision.ts";
import { CollisionMesh } from "./collision-mesh.ts";

let scene: Scene;
let source: Mesh;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	// From (-1, 0, -2) to (1, 4, 2), with an instance on either side.
	source = MeshBuilder.CreateBox("Source", { width: 2, height: 4, depth: 4 }, scene);
	// The second of every three numbers is a y. Raised by 2, the box has its centre off its
	// origin, so a shape left at the origin would be noticed.
	source.setVerticesData(
		"position",
		source.getVerticesData("position")!.map((value, index) => (index % 3 === 1 ? value + 2 : value)),
	);
	source.createInstance("Left").position.x = -10;
	source.createInstance("Right").position.x = 10;
});

async function createCollider(type: "cube" | "sphere" | "capsule" | "lod") {
	const collider = new CollisionMesh("Collider", scene, source);
	await collider.setType(type, source);
	return collider;
}

test.each([
	["cube", [2, 4, 4]],
	["sphere", [2, 4, 4]],
	["capsule", [1, 1, 1]],
] as const)("a %s lies over the mesh and over each of its instances", async (type, scaling) => {
	const collider = await createCollider(type);
	for (const node of [collider, ...collider.instances]) {
		expect(node.position.asArray()).toEqual([0, 2, 0]);
		expect(node.scaling.asArray()).toEqual(scaling);
	}
	expect(collider.instances.map((instance) => [instance.parent, instance.isVisible])).toEqual(source.instances.map((of) => [of, false]));
	expect(getCollisionMeshFor(source)).toBe(collider);
	// Another update finds both instances covered and adds none.
	collider.updateInstances(source);
	expect(collider.instances).toHaveLength(2);
});

test("a simple mesh is its own collider, with a shape that is no longer the mesh's", async () => {
	const collider = await createCollider("lod");
	// 12 triangles are fewer than the 1200 from which a mesh is simplified, so all 12 * 3 = 36
	// indices are taken over.
	expect(collider.getTotalIndices()).toBe(36);
	expect(collider.getVerticesData("position")).toEqual(source.getVerticesData("position"));
	expect(collider.geometry).not.toBe(source.geometry);
});

test("a simplified copy has fewer triangles, and the mesh gets no level of detail", async () => {
	source = MeshBuilder.CreateSphere("Ball", { diameter: 10, segments: 32 }, scene);
	const collider = await createCollider("lod");
	expect(collider.getTotalIndices()).toBeGreaterThan(30);
	expect(collider.getTotalIndices()).toBeLessThan(source.getTotalIndices() / 4);
	expect(source.getLODLevels()).toEqual([]);
	expect(scene.meshes.map((mesh) => mesh.name)).toEqual(["Source", "Left", "Right", "Ball", "Collider"]);
});

test("nothing unfinished stands in the scene while a copy is simplified, nor afterwards when another shape has taken its place", async () => {
	// 36 indices 200 times over are 7200, or 2400 triangles: enough that setType has to simplify,
	// and can be overtaken.
	source.setIndices(Array.from({ length: 200 }, () => [...source.getIndices()!]).flat());
	const names = () => scene.meshes.map((mesh) => mesh.name);
	const late = new CollisionMesh("Late", scene, source);
	// Not awaited, so that the scene can be looked at before the simplified copy is ready.
	const making = late.setType("lod", source);
	expect(names()).toEqual(["Source", "Left", "Right", "Late"]);
	late.dispose();
	await createCollider("cube");
	await making;
	// One Collider is the shape itself, the other two are its instances under Left and Right. The
	// disposed shape has added none.
	expect(names()).toEqual(["Source", "Left", "Right", "Collider", "Collider", "Collider"]);
	expect(source.instances.map((instance) => instance.getChildren().length)).toEqual([1, 1]);
});

test("a capsule is as wide as its mesh, not as high", async () => {
	source = MeshBuilder.CreateBox("Post", { width: 1, height: 50, depth: 2 }, scene);
	// The radius is half the larger of width and depth, max(1, 2) / 2 = 1, which makes the capsule
	// 2 wide.
	const { minimum, maximum } = (await createCollider("capsule")).getBoundingInfo().boundingBox;
	const size = maximum.subtract(minimum);
	expect([size.x, size.y]).toEqual([expect.closeTo(2, 1), expect.closeTo(50)]);
});
