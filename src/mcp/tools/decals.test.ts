import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type Mesh, MeshBuilder, type PlainRecord, StandardMaterial, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSceneEditor, type SceneEditor } from "../../../tests/support/scene-editor.ts";
import { openScene, project, scenePath, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import type { Editor } from "../../editor/main.tsx";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { saveScene } from "../../project/save/scene.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { giveToLink, isLinked } from "../../tools/scene/contents.ts";
import { decalsHandlers } from "./decals.ts";

// Vitest moves these calls above the imports, so the handlers already load the replacements.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/progress.tsx", () => import("../../../tests/support/progress.ts"));

startWithSceneFolder();

let window: SceneEditor;
let wall: Mesh;
let paint: StandardMaterial;

beforeEach(() => {
	// One test sets a project path, which must not reach the next one.
	projectConfiguration.path = null;
	window = createSceneEditor();
	const { scene } = window;
	scene.activeCamera!.position.set(0, 0, -1000);
	wall = MeshBuilder.CreateBox("wall", { size: 400 }, scene);
	paint = new StandardMaterial("paint", scene);
});

const call = async (name: keyof typeof decalsHandlers, data: PlainRecord, { editor, scene } = window) =>
	(await decalsHandlers[name](scene, data, { editor: editor as Editor })) as PlainRecord;
/**
 * Lies 30 in front of the wall's front face at z = -200. A key given as undefined replaces the
 * default too, which the test for a required position uses.
 */
const create = (data: PlainRecord = {}) =>
	call("create_decal", { targetNodeName: "wall", materialName: "paint", position: [10, 20, -230], ...data });
const update = (data: PlainRecord = {}) => call("update_decal", { nodeName: "paint", ...data });
/**
 * `toEqual` tells 0 from -0, and rounding a small negative number gives -0.
 */
const round = (values: number[]) => values.map((value) => Math.round(value) + 0); // without -0
/** Middle of the decal's box in the world. */
const getMiddle = (name = "paint", { scene } = window) => {
	const { minimumWorld, maximumWorld } = scene.getMeshByName(name)!.getBoundingInfo().boundingBox;
	return round(minimumWorld.add(maximumWorld).scale(0.5).asArray());
};

test("a decal lands on the nearest face, with the values that it can be changed by", async () => {
	const { id, decal } = await create();
	expect(decal).toMatchObject({ angle: 0, sizeX: 100, sizeY: 100, sizeZ: 100, meshId: wall.id });
	// The ray along z meets the face at (10, 20, -200), exactly 30 away. The one from the camera
	// meets it at about (10.4, 20.8, -200), a little farther, so it loses.
	expect([decal.position, decal.normal].map((values) => round(values))).toEqual([
		[10, 20, -200],
		[0, 0, -1],
	]);
	expect(window.scene.getMeshById(id)).toMatchObject({ name: "paint", parent: wall, isPickable: false, receiveShadows: true });
	expect([getMiddle(), paint.zOffset]).toEqual([[10, 20, -200], -3]);
	// From inside, the nearest face is the one that is seen from outside.
	expect(round((await create({ position: [190, 0, 0], name: "side" }))["decal"].normal)).toEqual([1, 0, 0]);
});

test("a decal on a wall of a linked scene hangs on the link, and can be changed there", async () => {
	const yard = new SceneLinkNode("yard", window.scene);
	// Shifts the wall with its link, so the cube now spans x from 300 to 700.
	yard.position.x = 500;
	wall.parent = yard;
	giveToLink([wall], yard);
	const { id } = await create({ position: [510, 20, -230] });
	const decal = window.scene.getMeshById(id)!;
	// The decal is a child of the link but not part of its content, so it belongs to the open
	// scene and stays editable.
	expect([decal.parent, isLinked(decal), getMiddle()]).toEqual([yard, false, [510, 20, -200]]);
	await update({ position: [480, 0, -200] });
	expect(getMiddle()).toEqual([480, 0, -200]);
});

test("what misses leaves no mesh, and the decal that is there as it was", async () => {
	// With a normal given no ray is cast, so the failure comes from the projection itself: a box
	// of 100 that far away reaches no face.
	const off = { position: [0, 0, -5000], normal: [0, 0, -1] };
	await expect(create(off)).rejects.toThrow('The decal doesn\'t cover any face of "wall"');
	await expect(create({ normal: [0, 0, 0] })).rejects.toThrow("The normal of the decal can't be a zero vector.");
	await expect(create({ position: undefined })).rejects.toThrow("The `position` of the decal is required.");
	// Without a normal the rays decide, and here they all pass beside the cube.
	await expect(create({ position: [5000, 5000, 5000] })).rejects.toThrow('Failed to project the decal on "wall"');
	await expect(create({ materialName: "rust" })).rejects.toThrow("Material not found: rust");
	// Decal meshes that were made in vain have to be gone again.
	expect(window.scene.meshes).toEqual([wall]);

	const { decal } = await create();
	// The answer holds the live record, which an update writes to. Without a copy the comparison
	// below would compare the record with itself.
	const before = structuredClone(decal);
	await expect(update(off)).rejects.toThrow("doesn't cover any face");
	expect([window.scene.getMeshByName("paint")!.metadata!["decal"], getMiddle()]).toEqual([before, [10, 20, -200]]);
	await expect(create({ targetNodeName: "paint" })).rejects.toThrow(
		'Node "paint" is a decal: project the decal on the mesh under it instead.',
	);
	await expect(call("update_decal", { nodeName: "wall" })).rejects.toThrow('Node "wall" is not a decal.');
});

test("a decal stays on its wall when the wall has moved and the decal is edited", async () => {
	await create();
	wall.position.set(1000, 0, 0);
	wall.rotation.y = Math.PI / 2; // what faced the camera faces -x now
	expect((await update({ size: [50] }))["decal"]).toMatchObject({ sizeX: 50, sizeY: 100, sizeZ: 100 });
	// In the wall's own space the decal is at (10, 20, -200). The quarter turn sends z to x and x
	// to -z, so it lands at 1000 - 200 = 800 and z = -10.
	expect(getMiddle()).toEqual([800, 20, -10]);
	// A normal alone keeps the place, taken from where the wall is now.
	await update({ normal: [-1, 0, 0] });
	expect(getMiddle()).toEqual([800, 20, -10]);
	expect(round((await update({ position: [790, 0, 30] }))["decal"].normal)).toEqual([-1, 0, 0]);
	expect(getMiddle()).toEqual([800, 0, 30]);

	expect(await saveScene(window.editor, project(), scenePath())).toBe(true);
	// From here on the helpers work in the reopened scene, while `wall` and `paint` still refer to
	// the former one.
	window = await openScene();
	await update({ angle: 0.1 });
	expect(getMiddle()).toEqual([800, 0, 30]);

	// Taken off the wall first, so that it outlives its parent.
	window.scene.getMeshByName("paint")!.parent = null;
	window.scene.getMeshByName("wall")!.dispose();
	await expect(update()).rejects.toThrow(`The mesh decal "paint" is projected on doesn't exist anymore.`);
});

test("merged decals are not changed", async () => {
	await create();
	// A record without a mesh and a position is what the handler takes for a merged decal.
	window.scene.getMeshByName("paint")!.metadata!["decal"] = {};
	await expect(update()).rejects.toThrow('Decal "paint" can\'t be edited: it was merged');
});

test("the material can be a file of the project, and no other", async () => {
	const materialAssetPath = "assets\\wood.material";
	await expect(create({ materialAssetPath })).rejects.toThrow("No project is open.");
	projectConfiguration.path = join(project(), "project.kvleditor");
	const record = { customType: "KORVALE.PBRMaterial", name: "Wood", uniqueId: 987_655, zOffset: 2 };
	await writeFile(join(project(), "assets/wood.material"), JSON.stringify(record));
	const { name, materialId } = await create({ materialAssetPath });
	// The decal takes its name from the material, and the `zOffset` of 2 from the file isn't
	// replaced by -3.
	expect([name, window.scene.getMaterialById(materialId)]).toMatchObject(["Wood", { uniqueId: 987_655, zOffset: 2 }]);
	await expect(create({ materialAssetPath: "../wood.material" })).rejects.toThrow("not a path inside the project");
	await expect(create({ materialAssetPath: "assets/wood.png" })).rejects.toThrow('"assets/wood.png" is not a ".material" asset.');
});

test("sizes and angles count from the surface", async () => {
	await create({ normal: [0, 0, -1], position: [0, 0, -200], size: [200, 40, 10], angle: Math.PI / 2 });
	// Half sizes: 200 by 40 gives 100 by 20, and the quarter turn swaps them. The depth is 0
	// because the face is flat.
	const { extendSizeWorld } = window.scene.getMeshByName("paint")!.getBoundingInfo().boundingBox;
	expect(Vector3.Distance(extendSizeWorld, new Vector3(20, 100, 0))).toBeLessThan(0.01);
});
