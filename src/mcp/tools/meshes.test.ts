/*
 * Drives the mesh tools as an agent would, by tool name and plain data, on a scene editor over a
 * project folder on disk. `call` runs a handler on the current `window`, which is renewed before
 * each test and replaced by tests that save and reopen the scene. Expectations look at the answers
 * and also at the scene itself, above all after refused calls, which must leave nothing behind.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type AbstractMesh, Mesh, type PlainRecord, Quaternion, type Scene, StandardMaterial, TransformNode, Vector3 } from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor, type SceneEditor } from "../../../tests/support/scene-editor.ts";
import { openScene, project, scenePath, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import type { Editor } from "../../editor/main.tsx";
import { saveScene } from "../../project/save/scene.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { meshesTools } from "../descriptions/meshes.ts";
import { meshesHandlers } from "./meshes.ts";

// Vitest lifts these calls above the imports, so the handlers get the file access and progress
// made for tests.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

/**
 * The scene editor under test, not the browser's global, which it hides in this file. Tests assign
 * a new one after reopening a scene.
 */
let window: SceneEditor;

beforeEach(() => {
	window = createSceneEditor();
});

/**
 * The default is evaluated at each call, so a `window` that was replaced in between is used from
 * then on. For asynchronous tools the cast hides a promise, and the test has to await it.
 */
const call = (name: keyof typeof meshesHandlers, data: PlainRecord = {}, { editor, scene } = window) =>
	meshesHandlers[name](scene, data, { editor: editor as Editor }) as PlainRecord;
/**
 * The cast hides that a mesh which isn't found gives null.
 */
const find = (name: string) => window.scene.getMeshByName(name) as Mesh;

test("each kind of primitive that agents are told of can be made", () => {
	// Taken from the description and not written out, so that a type told to agents without a
	// maker fails here.
	const types = meshesTools.create_primitive_mesh.arguments.type.enum!;
	const made = types.map((type) => call("create_primitive_mesh", { type })["name"]);
	expect(made).toEqual([
		...["New Box", "New Sphere", "New Ground", "New Plane", "New Cylinder"],
		...["New Capsule", "New Torus", "New Torus Knot", "New SkyBox", "New Empty Mesh"],
	]);
	// Type names are matched exactly, capitals included.
	expect(() => call("create_primitive_mesh", { type: "Box" })).toThrow(new Error("Unknown primitive mesh type: Box"));
	expect(() => call("create_primitive_mesh", { type: "box", position: "here" })).toThrow("Cannot coerce value to Vector3");
	expect(() => call("create_primitive_mesh", { type: "box", parentName: "camera" })).toThrow("which no game has");
	// Counts only the primitives made above: the three refused calls, one of them with a wrong
	// position, left no mesh.
	expect(window.scene.meshes).toHaveLength(types.length);
});

test("a mesh can wear a file of the project that the scene hasn't used yet", async () => {
	projectConfiguration.path = join(project(), "project.kvleditor");
	// The configuration is shared between tests, so its path is cleared afterwards.
	onTestFinished(() => void (projectConfiguration.path = null));
	// The striking `uniqueId` shows later that the material came from this file and wasn't made
	// anew.
	const record = { customType: "KORVALE.PBRMaterial", name: "Wood", uniqueId: 987_655 };
	writeFileSync(join(project(), "assets/wood.material"), JSON.stringify(record));
	call("create_primitive_mesh", { type: "box", name: "door" });
	// Awaited, since the material has to be read from its file first.
	await call("set_mesh_material", { nodeName: "door", materialAssetPath: "assets/wood.material" });
	expect(find("door").material).toMatchObject({ name: "Wood", uniqueId: 987_655 });
});

test("instances stand where their transforms say, and else where the mesh stands", () => {
	const shelf = new TransformNode("shelf", window.scene);
	call("create_primitive_mesh", { type: "box", name: "tree", position: [7, 0, 0], parentName: "shelf" });
	// Turns the source by a quaternion, so that the test can tell that a rotation given for an
	// instance replaces it: the quaternion must then be null.
	find("tree").rotationQuaternion = Quaternion.RotationAxis(Vector3.Up(), 1);
	const create = (data: PlainRecord): PlainRecord[] => call("create_instance", { sourceNodeName: "tree", ...data })["instances"];

	// Two transforms for three instances. The first sets position and rotation, the second only a
	// scaling and so keeps the mesh's position of 7, and the third has none and takes everything
	// from the mesh.
	const [first, second, third] = create({
		name: "oak",
		count: 3,
		transforms: [{ position: [1, 2, 3], rotation: [0, 2, 0] }, { scaling: [2, 2, 2] }],
	});
	expect(first).toMatchObject({ name: "oak 0", position: [1, 2, 3], rotation: [0, 2, 0], parentId: shelf.id });
	expect(window.scene.getMeshById(first!["id"])).toMatchObject({ rotationQuaternion: null });
	expect([second, third]).toMatchObject([
		{ name: "oak 1", position: [7, 0, 0], scaling: [2, 2, 2] },
		{ name: "oak 2", position: [7, 0, 0], scaling: [1, 1, 1] },
	]);
	// A count of 0 still makes one instance, and a single one gets the name without a number.
	expect(create({ count: 0, name: "elm" })).toMatchObject([{ name: "elm" }]);
	// More transforms than the count asks for win: 1 and three transforms make 3.
	expect(create({ count: 1, transforms: [{}, {}, {}] })).toHaveLength(3);

	// A mesh with geometry is instanced alone; the answer names the children that were left out.
	call("create_primitive_mesh", { type: "box", name: "leaves", parentName: "tree" });
	expect(call("create_instance", { sourceNodeName: "tree" })["withoutChildren"]).toEqual(["leaves"]);

	const before = window.scene.meshes.length;
	expect(() => create({ count: 1_000_000 })).toThrow("20000");
	// The first transform is valid and the second isn't, so this would leave an instance behind if
	// values were set one by one without clearing up. The count below rules that out.
	expect(() => create({ transforms: [{}, { position: 7 }] })).toThrow("Cannot coerce value to Vector3: 7");
	// "elm" is itself an instance from above, which can't be a source.
	expect(() => call("create_instance", { sourceNodeName: "elm" })).toThrow('Source node "elm" is not a Mesh and cannot be instanced.');
	expect(window.scene.meshes).toHaveLength(before);
});

test("clones share their geometry, unless they are to have one of their own", () => {
	call("create_primitive_mesh", { type: "sphere", name: "ball" });
	// Stands below the source to show that clones of a mesh with geometry come without its
	// children.
	new TransformNode("child", window.scene).parent = find("ball");
	const clone = (data: PlainRecord = {}) => {
		const { id } = call("clone_mesh", { sourceNodeName: "ball", ...data });
		return window.scene.getMeshById(id) as Mesh;
	};
	const [first, second, own] = [clone(), clone(), clone({ name: "own", cloneGeometry: true })] as [Mesh, Mesh, Mesh];
	expect([first.name, second.name, own.name]).toEqual(["ball (Clone)", "ball (Clone)", "own"]);
	// Two clones have the same name, so only the ids tell them apart.
	expect(new Set([first.id, second.id, own.id]).size).toBe(3);
	// Compares the objects themselves: the same geometry for a plain clone, another one with
	// `cloneGeometry`.
	expect([first.geometry === find("ball").geometry, own.geometry === find("ball").geometry]).toEqual([true, false]);
	expect(first.getChildren()).toEqual([]);
});

test("a mesh gets another look", () => {
	call("create_primitive_mesh", { type: "box", name: "box" });
	const red = new StandardMaterial("red", window.scene);
	expect(call("set_mesh_material", { nodeName: "box", materialId: red.id })).toMatchObject({ materialId: red.id });
	expect(() => call("set_mesh_material", { nodeName: "box", materialId: "blue" })).toThrow(new Error("Material not found: blue"));
	// A visibility of 0 is falsy but a valid wish, so the test reads it back from the mesh.
	const hidden = call("set_mesh_visibility", { nodeName: "box", isVisible: false, isEnabled: false, visibility: 0 });
	expect([hidden, find("box").visibility]).toMatchObject([{ isVisible: false, isEnabled: false }, 0]);
});

test("a body is made, changed and taken away, and a wrong wish changes nothing", async () => {
	call("create_primitive_mesh", { type: "box", name: "box" });
	call("create_primitive_mesh", { type: "empty", name: "nothing" });
	// Gives the body's values after the call, or null when there is no body.
	const set = (data: PlainRecord = {}, nodeName = "box") => call("set_mesh_physics", { nodeName, ...data })["physics"];

	// Each object inherits a `toString`, so a plain look-up by key would take this for a known
	// shape.
	expect(() => set({ shapeType: "toString" })).toThrow(
		'Unknown physics shape type "toString". Supported: box, sphere, capsule, cylinder, mesh.',
	);
	expect(() => set({ shapeType: "box", motionType: "fast" })).toThrow(
		'Unknown physics motion type "fast". Supported: static, dynamic, animated.',
	);
	expect(() => set({ shapeType: "mesh" }, "nothing")).toThrow('"nothing" has no geometry of its own');
	// The refused calls made no body, not even for the mesh where only the motion type or the
	// shape was wrong.
	expect([find("box").physicsAggregate, find("nothing").physicsAggregate]).toEqual([null, null]);

	// Without any wish a body with the default values is made.
	expect(set()).toEqual({ shapeType: "box", motionType: "dynamic", mass: 1, friction: 0.5, restitution: 0 });
	expect(set({ friction: 0.8, mass: 5, motionType: "animated" })).toMatchObject({ friction: 0.8, mass: 5, motionType: "animated" });
	// Another shape brings the friction back from 0.8 to 0.5, while the mass of 5 stays.
	expect(set({ shapeType: "sphere" })).toMatchObject({ shapeType: "sphere", friction: 0.5, mass: 5 });
	expect(set({ shapeType: "mesh", friction: 0.8 })).toMatchObject({ shapeType: "mesh", friction: 0.8 });
	expect(find("box").physicsBody?.disableSync).toBe(true);

	// Saves and reopens, so that the values below can only come from the files.
	expect(await saveScene(window.editor, project(), scenePath())).toBe(true);
	window = await openScene();
	// On a mesh that has a body, a call without wishes changes nothing and just reads it.
	expect(set()).toEqual({ shapeType: "mesh", motionType: "animated", mass: 5, friction: 0.8, restitution: 0 });
	// When the body is taken away, the shape isn't looked at, so even a wrong one is no error.
	expect(set({ enabled: false, shapeType: "wrong" })).toBeNull();
	expect(await saveScene(window.editor, project(), scenePath())).toBe(true);
	// Opened once more, to show that the removal was saved too.
	window = await openScene();
	expect(find("box").physicsAggregate).toBeNull();
});

test("a mesh is measured below a scaled parent, and together with its children", () => {
	new TransformNode("big", window.scene).scaling.set(2, 2, 2);
	call("create_primitive_mesh", { type: "box", name: "box", parentName: "big" });
	call("create_primitive_mesh", { type: "box", parentName: "box", position: [100, 0, 0] });
	// Sets the meshes' own scaling to 1, so that only the 2 of "big" is left; that one is no mesh
	// and keeps it. The box reaches 50 locally and 100 in the world. Its child at x = 100 stands
	// at 200 and reaches 300, hence a hierarchy from -100 to 300, 400 wide.
	for (const { scaling } of window.scene.meshes) {
		scaling.set(1, 1, 1);
	}
	expect(call("get_mesh_bounding_info", { nodeName: "box" })).toEqual({
		local: { min: [-50, -50, -50], max: [50, 50, 50], center: [0, 0, 0], size: [100, 100, 100] },
		world: { min: [-100, -100, -100], max: [100, 100, 100], center: [0, 0, 0], size: [200, 200, 200] },
		hierarchyWorld: { min: [-100, -100, -100], max: [300, 100, 100], size: [400, 200, 200] },
	});
	// A node without geometry has only the measure of what lies below it, here the same two boxes.
	expect(call("get_mesh_bounding_info", { nodeName: "big" })).toEqual({
		hierarchyWorld: { min: [-100, -100, -100], max: [300, 100, 100], size: [400, 200, 200] },
	});
	// With no mesh below it either, there is nothing to measure.
	new TransformNode("nothing", window.scene);
	expect(() => call("get_mesh_bounding_info", { nodeName: "nothing" })).toThrow('Node "nothing" is not a mesh and has no bounding info.');
});

test.each([
	["a mesh", (scene: Scene) => new Mesh("tree", scene)],
	["none", (scene: Scene) => new TransformNode("tree", scene)],
])("a model whose root has no geometry and is %s is repeated whole", (_, makeRoot) => {
	const { scene } = window;
	const root = makeRoot(scene);
	// Two boxes, 100 high and centred at 50 and 150, stand on each other and make a tree 200 high.
	for (const [name, y] of [
		["trunk", 50],
		["leaves", 150],
	] as const) {
		call("create_primitive_mesh", { type: "box", name, parentName: "tree", position: [0, y, 0] });
	}
	const material = new StandardMaterial("bark", scene);
	// Measures a copy with all that lies below it, which shows that the children came along.
	const readSize = (nodeId: string) => call("get_mesh_bounding_info", { nodeId })["hierarchyWorld"].size;

	const copies: PlainRecord[] = call("create_instance", {
		sourceNodeName: "tree",
		name: "oak",
		transforms: [{ position: [300, 0, 0] }, { position: [600, 0, 0], scaling: [1, 2, 1] }],
	})["instances"];
	expect(copies).toMatchObject([
		{ name: "oak 0", position: [300, 0, 0] },
		{ name: "oak 1", position: [600, 0, 0], scaling: [1, 2, 1] },
	]);
	// Twice the scaling in y makes 400 of the 200, and leaves the width alone.
	expect(copies.map(({ id }) => readSize(id))).toEqual([
		[100, 200, 100],
		[100, 400, 100],
	]);
	// A copy of this tree takes three nodes, the root and two boxes. The limit of 20000 thus
	// allows 6666, as 6667 would need 20001.
	expect(() => call("create_instance", { sourceNodeName: "tree", count: 6667 })).toThrow("at most 6666 instances");

	// A root without geometry is cloned with its children, unlike the ball above.
	const clone = call("clone_mesh", { sourceNodeName: "tree", name: "elm" });
	expect([clone["name"], readSize(clone["id"])]).toEqual(["elm", [100, 200, 100]]);

	const [trunk, leaves] = root.getChildMeshes() as [AbstractMesh, AbstractMesh];
	const wear = (nodeName: string) => call("set_mesh_material", { nodeName, materialId: material.id });
	const hide = (data: PlainRecord) => call("set_mesh_visibility", { nodeName: "tree", ...data });
	// Material and visibility have no effect on a root that has nothing to draw, so these are
	// refused, and the error names the meshes below with their ids for the next try.
	for (const touch of [() => wear("tree"), () => hide({ isVisible: false }), () => hide({ visibility: 0.5 })]) {
		expect(touch).toThrow(`Below it are "trunk" (${trunk.id}), "leaves" (${leaves.id}).`);
	}
	// Enabling, however, works on the root itself.
	expect(hide({ isEnabled: false })).toMatchObject({ isEnabled: false });
	const cloned = scene.getNodeById(clone["id"])!.getChildMeshes()[0]!;
	// Addressed by id, because the clone's child may share its name with the original. The
	// original trunk must stay without a material.
	call("set_mesh_material", { nodeId: cloned.id, materialId: material.id });
	expect([cloned.material, trunk.material]).toEqual([material, null]);
});
