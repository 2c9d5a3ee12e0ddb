/*
 * Checks that physics bodies survive a save and a fresh load, go along with copies, and cost their
 * mesh nothing else when their record is invalid. The tests create a scene folder, open it, and
 * change live objects or the JSON on disk. Bodies are compared in serialized form, since the live
 * objects differ from one load or copy to the next.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type AbstractMesh, PhysicsMotionType, PhysicsShapeType, type Scene } from "korvale";
import { serializePhysicsAggregate } from "korvale-editor-tools";
import { expect, test, vi } from "vitest";
import { createScene, openScene, scenePath, startWithSceneFolder, trouble } from "../../../tests/support/scene-folder.ts";
import { cloneNode } from "../clone.ts";
import { createInstanceCopy } from "./instance-copy.ts";

// Vitest hoists these mocks above the imports, so modules that load the shell or the progress
// display get the versions from the test support folder.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

/**
 * The cast hides null: with an id that the scene lacks, a test fails only where it first uses the
 * result.
 */
const find = (scene: Scene, id: string) => scene.getMeshById(id) as AbstractMesh;
const sphereFile = () => join(scenePath(), "meshes/sphere.json");

test("bodies and gravity come back as they were left, and no body moves its mesh", async () => {
	await createScene();
	const first = await openScene();
	const sphere = find(first.scene, "sphere");
	sphere.physicsAggregate!.shape.material.friction = 0.2;
	sphere.physicsAggregate!.body.setMotionType(PhysicsMotionType.ANIMATED);
	first.scene.getPhysicsEngine()!.gravity.y = -10;
	expect(await first.save()).toBe(true);

	const { scene, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	expect(scene.getPhysicsEngine()!.gravity.asArray()).toEqual([0, -10, 0]);
	expect(serializePhysicsAggregate(find(scene, "sphere").physicsAggregate!)).toEqual({
		shape: { type: PhysicsShapeType.SPHERE, density: 1000 },
		body: { motionType: PhysicsMotionType.ANIMATED },
		massProperties: { mass: 2, centerOfMass: [0, -5, 0] },
		material: { friction: 0.2, restitution: 0.3 },
	});
	const bodies = scene.meshes.flatMap(({ physicsBody }) => physicsBody ?? []);
	expect(bodies.map(({ transformNode, disableSync }) => [transformNode.id, disableSync])).toEqual([
		["box-instance-1", true],
		["sphere", true],
	]);
});

test("copies take the body along, and have one of their own", async () => {
	await createScene();
	const { editor, scene } = await openScene();
	const sphere = find(scene, "sphere");
	const instance = find(scene, "box-instance-1");
	const group = cloneNode(editor, instance.parent!)!;
	// The first two come from the sphere, the third from the instance, whose parent was cloned
	// with what hangs under it. The check on the index below relies on this order.
	const copies = [
		cloneNode(editor, sphere)!,
		createInstanceCopy(sphere as never),
		group.getChildMeshes().find(({ name }) => name === "Box 1")!,
	] as AbstractMesh[];
	for (const [index, copy] of copies.entries()) {
		const source = (index < 2 ? sphere : instance).physicsAggregate!;
		expect(copy.physicsAggregate).not.toBe(source);
		expect(copy.physicsBody?.disableSync).toBe(true);
		expect(serializePhysicsAggregate(copy.physicsAggregate!)).toEqual(serializePhysicsAggregate(source));
	}
});

test.each([
	["a shape that nobody knows", { shape: { type: 99, density: 1 } }, false],
	["a weight in words", { shape: { type: 1, density: 1 }, massProperties: { mass: "heavy" } }, true],
])("a body with %s costs only itself, and stays in the file", async (_, body, isMade) => {
	await createScene();
	const record = JSON.parse(await readFile(sphereFile(), "utf8"));
	record.meshes[0].metadata.physicsAggregate = body;
	await writeFile(sphereFile(), JSON.stringify(record));

	const { scene, lines, save } = await openScene();
	expect(trouble(lines)).toEqual([expect.stringContaining("body")]);
	const sphere = find(scene, "sphere");
	// 99 is no shape type, so readBody stops before it creates a body. With the mass in words,
	// only that value is left out, and the body is made from the rest.
	expect(Boolean(sphere.physicsAggregate)).toBe(isMade);
	// Moving the sphere changes its record, so that the save has something to write while the
	// invalid body must stay as it was.
	sphere.position.x = 5;
	expect(await save()).toBe(true);
	expect(JSON.parse(await readFile(sphereFile(), "utf8")).meshes[0].metadata.physicsAggregate).toEqual(body);
});
