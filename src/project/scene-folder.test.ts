/*
 * Takes a scene stored as a folder of files through loading, editing and saving, and checks what
 * is left on disk and in memory. In the usual path createScene writes a scene and gives its files
 * as a record from path to text, writeFolder puts an altered record on disk, and openScene loads
 * that folder and hands back the scene, a save function and the log lines. What the save did is
 * then read with readFolder, or by opening the folder once more. The project folder is the state
 * that these steps share, so the order of writing, opening, saving and reading matters within a
 * test. Most damage is made by parsing one file's text, changing a key and writing it back.
 */
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	binaryAttributes,
	binaryMorphArrays,
	Color3,
	type InstancedMesh,
	type LinesMesh,
	type Mesh,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	type Node,
	type PlainRecord,
	type Scene,
	type TransformNode,
	Vector3,
	vertexKinds,
} from "korvale";
import { describe, expect, test, vi } from "vitest";
import { buildEveryKind } from "../../tests/support/every-kind.ts";
import { clean } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import {
	compare,
	createScene,
	type Folder,
	openScene,
	project,
	readFolder,
	scenePath,
	startWithSceneFolder,
	trouble,
	writeFolder,
} from "../../tests/support/scene-folder.ts";
import { changeValues, showSceneValues, showValues } from "../../tests/support/values.ts";
import { isClusteredLightContainer, isEditorCamera, isLight } from "../tools/guards/nodes.ts";
import { isNodeParticleSystemSetMesh } from "../tools/guards/particles.ts";
import { raiseLightCount } from "../tools/material/lights.ts";
import { setFaded } from "../tools/mesh/faded-meshes.ts";
import { forgetMoves, listRecordedMoves, recordMoves } from "./moves/asset-moves.ts";
import { saveScene } from "./save/scene.ts";

// Vitest hoists these calls above the imports, so the modules imported above already get the
// support versions. The factories import lazily, because hoisted code can't use bindings of the
// file's own imports.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

// Runs while the tests are collected, before any test body; the tests use scenePath() and
// project() without preparing them.
startWithSceneFolder();

test("a scene that is loaded and saved is the same, byte for byte", async () => {
	const { saved } = await createScene();
	const { save, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);

	// Into an empty folder, so that every file is written anew.
	await clean(scenePath());
	// Without the recursive option, mkdir fails on a folder that exists, so this relies on clean()
	// having removed the folder itself and not just its contents.
	await mkdir(scenePath());
	expect(await save()).toBe(true);
	// compare() gives the paths that differ between two folders, including those that only one of
	// them has, so an empty list means the same files with the same text.
	expect(compare(saved, await readFolder())).toEqual([]);
	// The same lines array is read again: it was without trouble after loading and has gained
	// exactly one message through the save.
	expect(trouble(lines)).toEqual([expect.stringMatching(/removed all files of this scene.* written again/)]);
});

test("every value of every object comes back, and those of the scene itself", async () => {
	const window = createSceneEditor();
	const { scene } = window;
	await buildEveryKind(scene, window.editor.layout.preview.clusteredLightContainer!);
	// The scene itself isn't in this list. It is added by hand where values are changed, and
	// compared on its own at the end.
	const listed = ({ meshes, transformNodes, lights, cameras, materials, animationGroups }: Scene) =>
		[meshes, transformNodes, lights, cameras, materials, animationGroups].flat() as { id: string; name: string; uniqueId: number }[];
	for (const object of [scene, ...listed(scene)]) {
		const { uniqueId } = object;
		changeValues(object, scene);
		// The number is put back because files tie objects together by it: in a later test,
		// parentId 77 hangs a mesh under the object whose uniqueId is 77.
		object.uniqueId = uniqueId;
	}
	// Has to come after the loop above, which gives the source meshes their final checkCollisions.
	// Copied earlier, an instance could differ from its source again.
	for (const instance of scene.meshes.filter(({ isAnInstance }) => isAnInstance) as InstancedMesh[]) {
		instance.checkCollisions = instance.sourceMesh.checkCollisions; // in files, false means as the source
	}
	// Effects have no surface.
	const effect = scene.meshes.find(isNodeParticleSystemSetMesh)!;
	effect.material!.dispose();
	Object.assign(effect, { material: null, subMeshes: [] });
	for (const material of scene.materials) {
		raiseLightCount(material);
	}
	scene.onBeforeRenderObservable.notify(scene); // with a frame, sprite managers take the names of their nodes
	expect(await saveScene(window.editor, project(), scenePath())).toBe(true);
	const { scene: loaded } = await openScene();
	// Keyed by id, so the order of objects doesn't count here, while one that was lost or added
	// shows up as a differing key.
	const values = (scene: Scene) =>
		Object.fromEntries(
			listed(scene)
				// The window's own, and colliders, which are built anew.
				.filter((object) => !isEditorCamera(object) && !isClusteredLightContainer(object) && !object.name.includes("Collider"))
				.map((object) => {
					// What the pointer is over, and how far a free camera looks, are no part of the scene.
					const { renderOverlay, overlayAlpha, overlayColor, target, ...kept } = showValues(object);
					return [object.id, kept];
				}),
		);
	// The first window's scene was not read from disk, so a value that the files drop or distort
	// can't be distorted alike on both sides.
	expect(values(loaded)).toEqual(values(scene));
	expect(showSceneValues(loaded)).toEqual(showSceneValues(scene));
});

test("lines, as models may bring them, come back as lines", async () => {
	const { editor, scene } = createSceneEditor();
	const path = MeshBuilder.CreateLines("Path", { points: [Vector3.Zero(), Vector3.Up(), Vector3.One()] }, scene);
	path.color = new Color3(1, 0.5, 0);
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	const { scene: loaded, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	const found = loaded.getMeshById(path.id) as LinesMesh;
	// Three points make two segments, and each segment is a pair of indices: 0 to 1 and 1 to 2.
	// The expected list is therefore the class name, 3 vertices, then 0, 1, 1, 2.
	expect([found.getClassName(), found.getTotalVertices(), ...found.getIndices()!]).toEqual(["LineMesh", 3, 0, 1, 1, 2]);
	expect(found.color.asArray()).toEqual([1, 0.5, 0]);
});

test("what is loaded is tied together as it was", async () => {
	await createScene();
	const { scene, editor } = await openScene();
	const find = (id: string) => scene.getNodeById(id)!;
	// The cast isn't checked, so this is only for ids that belong to meshes.
	const mesh = (id: string) => find(id) as Mesh; // of the scene that the test made

	expect(find("box").parent).toBe(find("inner"));
	expect(find("box-instance-2").parent).toBe(find("box"));
	expect(find("collider").parent).toBe(find("box"));
	expect(find("collider").getClassName()).toBe("CollisionMesh");
	// toBe asks for the very same object. Two equal copies would look alike but fail here, and
	// would no longer change together.
	expect(mesh("twin").geometry).toBe(mesh("box").geometry);
	expect(mesh("twin").material).toBe(mesh("box").material);
	// Mesh files carry the materials they use, and both box.json and ground.json hold Wood.
	// Loading has to fold such copies into one material.
	expect(scene.materials.filter((material) => material.id === "wood")).toHaveLength(1);
	expect(mesh("ground").subMeshes.map((part) => part.getMaterial()?.name)).toEqual(["Wood", "Paint"]);
	// The levels run from the farthest to the nearest. The one at 5000 has no mesh, hence
	// undefined in place of an id.
	expect(
		mesh("sphere")
			.getLODLevels()
			.map((level) => [level.distanceOrScreenCoverage, level.mesh?.id]),
	).toEqual([
		[5000, undefined],
		[1000, "sphere-far"],
		[500, "sphere-near"],
	]);
	expect(mesh("skinned").skeleton?.bones.map((bone) => bone.name)).toEqual(["Root", "Tip"]);
	// Each vertex has an x, a y and a z, so the target needs three numbers for each vertex of its
	// mesh.
	expect(mesh("morphed").morphTargetManager?.getTarget(0).positions).toHaveLength(mesh("morphed").getTotalVertices() * 3);
	expect(
		scene
			.getLightById("sun")
			?.getShadowGenerator()
			?.getShadowMap()
			?.renderList?.map(({ id }) => id),
	).toContain("box");
	expect(editor.layout.preview.clusteredLightContainer?.lights.map(({ id }) => id)).toEqual(["one-of-many"]);
	expect(scene.animationGroups[0]?.targetedAnimations).toHaveLength(2);
	// After loading, the view belongs to the editor's own camera and not to one from the files.
	expect(scene.activeCamera).toBe(editor.layout.preview.camera);
});

test("objects stand in the order in which they were made, whatever their files are called", async () => {
	await createScene();
	// With its new name the file moves behind its old place in a listing by name. Camera must
	// still come before Orbit below, so the order can't come from the names.
	await rename(join(scenePath(), "cameras/camera-1.json"), join(scenePath(), "cameras/the-first.json"));
	const { scene } = await openScene();
	const names = (nodes: Node[]) => nodes.map(({ name }) => name);
	expect(names(scene.rootNodes.filter(isLight))).toEqual(["Sun", "Torch", "Sky"]);
	// These children are of different kinds, whose files lie in different folders, so reading
	// folder by folder doesn't give this order by itself.
	expect(names(scene.getNodeById("group")!.getChildren())).toEqual(["Inner", "Box 1", "Lamp", "Camera", "Campfire"]);
	// Where a surface takes few lights, the first ones count.
	expect(names(scene.lights)).toEqual(["Clustered Light Container", "Sun", "Lamp", "Torch", "Sky"]);
	// A game begins with the first that is the user's.
	expect(names(scene.cameras)).toEqual(["camera", "Camera", "Orbit"]);
});

test("an edit of one object changes one file, and its removal removes its files alone", async () => {
	const { saved } = await createScene();
	// Written after createScene returned, so it is not part of saved. That is why it appears in
	// the first comparison, and why its survival is checked at the end.
	await writeFile(join(scenePath(), "attributes.json"), '{\n\t"doNotExport": true\n}');
	const { scene, save } = await openScene();

	(scene.getNodeById("sphere") as Mesh).position.x = 7;
	expect(await save()).toBe(true);
	const moved = await readFolder();
	expect(compare(saved, moved)).toEqual(["attributes.json", "meshes/sphere.json"]);

	const sphere = scene.getNodeById("sphere") as Mesh;
	// The sun's generator is told to let go of the sphere before the mesh is disposed. This
	// changes the list of casters, so sun-shadows.json is among the changed files although the sun
	// stays.
	scene.getLightById("sun")!.getShadowGenerator()!.removeShadowCaster(sphere);
	sphere.dispose();
	expect(await save()).toBe(true);
	const removed = await readFolder();
	// Compared with the folder after the move, not with the first one, so attributes.json drops
	// out. What remains is the sphere's file, its geometry, its two levels with theirs, the
	// particles it emits, and the shadow list that named it.
	expect(compare(moved, removed)).toEqual([
		"geometries/sphere-far-geometry.korvalebinarymeshdata",
		"geometries/sphere-geometry.korvalebinarymeshdata",
		"geometries/sphere-near-geometry.korvalebinarymeshdata",
		"lods/sphere-lod0.json",
		"lods/sphere-lod1.json",
		"meshes/sphere.json",
		"particleSystems/sparks.json",
		"shadowGenerators/sun-shadows.json",
	]);
	expect(removed["attributes.json"]).toBeDefined();
});

test("a material that two branches left in different versions is told of once, unless a file of its own decides", async () => {
	await createScene();
	const path = join(scenePath(), "meshes/ground.json");
	const record = JSON.parse(await readFile(path, "utf8"));
	const wood = record.materials.find(({ name }: { name: string }) => name === "Wood");
	// Only the copy in ground.json turns red. The one in box.json keeps its colour, so the two
	// files now disagree about the same material.
	wood.albedoColor = [1, 0, 0];
	await writeFile(path, JSON.stringify(record));
	const materialFile = join(project(), "assets/wood.material");
	await writeFile(materialFile, JSON.stringify(wood));
	// While assets/wood.material exists, it settles which version counts, and the disagreement
	// isn't worth a message.
	expect(trouble((await openScene()).lines)).toEqual([]);
	await rm(materialFile);
	const { save, lines } = await openScene();
	expect(trouble(lines)).toEqual([expect.stringMatching(/different versions of the material "Wood".*"Box"/)]);
	// The save has to bring the copies into agreement, or the next opening would tell of the same
	// conflict again.
	expect(await save()).toBe(true);
	expect(trouble((await openScene()).lines)).toEqual([]);
});

test("a file copied by hand becomes an object of its own, and the original keeps all that hangs on it", async () => {
	const { saved } = await createScene();
	const copied = ["nodes/group", "meshes/box", "meshes/sphere", "meshes/morphed", "lights/sun"];
	// Only the file name differs. The text is unchanged, so the ids and unique ids inside clash
	// with those of the originals.
	const copies = copied.map((name) => [`${name} (2).json`, saved[`${name}.json`]!]);
	await writeFolder({ ...saved, ...Object.fromEntries(copies) });
	const count = ({ transformNodes, meshes, lights }: Scene) => [transformNodes, meshes, lights].map((nodes) => nodes.length);
	// Opened twice on purpose: this scene is never saved and gives the counts to expect, while the
	// second window does the saving. Both read the folder with the clashing copies still in it.
	const { scene: before } = await openScene();
	const { save, lines } = await openScene();
	expect(trouble(lines)).toEqual([expect.stringMatching(/there twice.*"Sun"/)]);
	// The first round turns the copies into objects with ids of their own. The second saves from
	// the same window again, which must neither add objects nor bring the clash back.
	for (let round = 0; round < 2; round++) {
		expect(await save()).toBe(true);
		const { scene: reopened, lines } = await openScene();
		expect(trouble(lines)).toEqual([]);
		expect(count(reopened)).toEqual(count(before));
		// The copied box has an instance there, too.
		expect(reopened.getNodeById("group")!.getChildren()).toHaveLength(6);
		// The two are box-instance-2 and the collider. If the children of the copied box came back
		// under the original, there would be four.
		expect(reopened.getNodeById("box")!.getChildren()).toHaveLength(2);
		expect(
			reopened
				.getLightById("sun")!
				.getShadowGenerator()
				?.getShadowMap()
				?.renderList?.map(({ id }) => id),
		).toEqual(expect.arrayContaining(["box", "sphere"]));
		// Found by name, because the copy has a new id that the test can't know. Each of the two
		// needs its own full set of morph targets.
		const [first, second] = reopened.meshes.filter(({ name }) => name === "Morphed") as Mesh[];
		expect(first!.morphTargetManager!.numTargets).toBe(second!.morphTargetManager!.numTargets);
		expect((reopened.meshes.filter(({ name }) => name === "Sphere") as Mesh[]).map((mesh) => mesh.getLODLevels().length)).toEqual([3, 3]);
	}
	// The copies are stored under other file names by now, and the files made by hand are gone.
	expect(Object.keys(await readFolder()).filter((name) => name.includes("(2)"))).toEqual([]);
});

test.each([
	[{ customType: "KORVALE.HologramMaterial", hue: 4 }, 'nothing is known of "KORVALE.HologramMaterial"'],
	[{ customType: "KORVALE.NodeMaterial", blocks: [{ customType: "KORVALE.WarpBlock", id: 1 }] }, 'no block of the kind "WarpBlock"'],
])("a material that can't be read is told, and saved as it was", async (strange, reason) => {
	const { saved } = await createScene();
	const file = JSON.parse(saved["meshes/box.json"]!);
	const { name, id, uniqueId } = file.materials[0];
	// Name, id and unique id stay as they were, so the box still refers to this material.
	// Everything else gives way to the unreadable content.
	file.materials = [{ name, id, uniqueId, ...strange }];
	await writeFolder({ ...saved, "meshes/box.json": JSON.stringify(file) });
	const { scene, save, lines } = await openScene();
	expect(trouble(lines).join("\n")).toContain(reason);
	// The edit makes the save write box.json anew. An untouched file could simply be left alone
	// and would prove nothing about the material.
	scene.getNodeById("box")!.name = "Other";
	expect(await save()).toBe(true);
	expect(JSON.parse((await readFolder())["meshes/box.json"]!)).toMatchObject({ meshes: [{ name: "Other" }], materials: file.materials });
});

test.each([{ meshes: 5 }, { lods: 5 }, { meshes: [{ delayLoadingFile: 5 }] }])("a mesh file with %j costs only itself", async (damage) => {
	const { saved } = await createScene();
	// The spread replaces whole keys. In the third case the box's record shrinks to one wrong
	// field, so even its id is gone.
	const damaged = JSON.stringify({ ...JSON.parse(saved["meshes/box.json"]!), ...damage });
	await writeFolder({ ...saved, "meshes/box.json": damaged });
	const { scene, save, lines } = await openScene();
	expect(trouble(lines).join("\n")).toContain('Failed to load mesh file "box.json"');
	expect(scene.getNodeById("sphere")).not.toBeNull();
	await save();
	// toBe compares the exact text. The damaged file was written without indentation, so mere
	// reformatting by the save would fail too.
	expect((await readFolder())["meshes/box.json"]).toBe(damaged);
});

test("particles whose mesh is gone are no damage, nor are morph targets without normals of other programs", async () => {
	const { saved } = await createScene();
	const read = (name: string): PlainRecord => JSON.parse(saved[name]!);
	const [system] = Object.keys(saved).filter((name) => name.startsWith("particleSystems/"));
	const shapes = "morphTargetManagers/morphed.json";
	const { targets, ...manager } = read(shapes);
	// JSON.stringify leaves out keys whose value is undefined, so tangentsOffset is absent from
	// the file, while the two counts are there as 0.
	const bare = targets.map((target: PlainRecord) => ({ ...target, uv2sCount: 0, tangentsCount: 0, tangentsOffset: undefined }));
	await writeFolder({
		...saved,
		[system!]: JSON.stringify({ ...read(system!), emitterId: "gone" }),
		[shapes]: JSON.stringify({ ...manager, targets: bare }),
	});
	const { scene, lines, save } = await openScene();
	// Exactly one warning, the one for the particles: the stripped morph targets must pass without
	// a word, and the next line checks that none of them was lost.
	expect(trouble(lines)).toEqual([expect.stringMatching(/^warn: The particle system ".+" isn't shown/)]);
	expect((scene.getNodeById("morphed") as Mesh).morphTargetManager!.numTargets).toBe(targets.length);
	await save();
	// The path is given as an array because toHaveProperty would take the dot in the file name as
	// a step into a nested object.
	expect(await readFolder()).toHaveProperty([system!]);
});

test("an object whose id is damaged keeps the new one", async () => {
	const { saved } = await createScene();
	await writeFolder({ ...saved, "lights/lamp.json": JSON.stringify({ ...JSON.parse(saved["lights/lamp.json"]!), id: [1] }) });
	// The first opening has to replace the unusable id, and its save has to store the replacement.
	// Otherwise each opening would make up another one, and the second save below would differ
	// from the first.
	await (await openScene()).save();
	const before = await readFolder();
	await (await openScene()).save();
	expect(compare(before, await readFolder())).toEqual([]);
});

test.each([undefined, 5])("a scene is saved although the name of an animation group is %s", async (name) => {
	const { saved } = await createScene();
	const [file] = Object.keys(saved).filter((path) => path.startsWith("animationGroups/"));
	// With undefined, JSON.stringify drops the key, so this case is a group without a name; with
	// 5, the name is there but isn't text.
	await writeFolder({ ...saved, [file!]: JSON.stringify({ ...JSON.parse(saved[file!]!), name }) });
	const { scene, save } = await openScene();
	expect([scene.animationGroups.length, await save()]).toEqual([2, true]);
});

test("unknown keys and values of a wrong type survive an edit of their object", async () => {
	const { saved } = await createScene();
	const edit = (name: string, change: (record: PlainRecord) => void) => {
		const record = JSON.parse(saved[name]!);
		change(record);
		// JSON.stringify would write Infinity as null, so the word "endless" marks the place and
		// is swapped for the bare number 1e999, which JSON.parse reads as Infinity.
		return [name, JSON.stringify(record, null, 4).replaceAll('"endless"', "1e999")];
	};
	const strange = { position: "far away", mine: { deep: [1] } };
	const changed = [
		edit("nodes/group.json", (node) => Object.assign(node, strange)),
		edit("lights/lamp.json", (light) => Object.assign(light, { intensity: "endless", mine: 1 })),
		edit("meshes/collider.json", ({ meshes }) => Object.assign(meshes[0], { visibility: "hardly", mine: 4 })),
		edit("meshes/box.json", (file) => {
			const { meshes, materials } = file;
			file.mine = { deep: [2] };
			Object.assign(meshes[0], { scaling: [1, "wide", 1], mine: 2 });
			Object.assign(meshes[0].instances[1], { rotation: ["askew"], mine: 5 });
			Object.assign(materials[0], { alpha: "very", mine: 3 });
		}),
	];
	await writeFolder({ ...saved, ...Object.fromEntries(changed) });
	const { scene, save, lines } = await openScene();
	const told = trouble(lines).join("\n");
	for (const name of ["position", "intensity", "scaling", "alpha", "visibility", "rotation"]) {
		expect(told).toMatch(new RegExp(`invalid values for ${name}`));
	}
	// One bad component spoils the whole vector: [1, "wide", 1] isn't used in part, and the box
	// has the plain scaling of 1.
	expect((scene.getNodeById("box") as Mesh).scaling.asArray()).toEqual([1, 1, 1]);
	// Renaming makes the save write the files of all five objects, which is when values that the
	// scene couldn't take would get lost.
	for (const id of ["group", "lamp", "box", "box-instance-2", "collider"]) {
		scene.getNodeById(id)!.name = `Other ${id}`;
	}
	expect(await save()).toBe(true);
	const after = await readFolder();
	expect(JSON.parse(after["nodes/group.json"]!)).toMatchObject({ name: "Other group", ...strange });
	// Checked as text, since the literal itself has to survive. Parsed, it would only be Infinity.
	expect(after["lights/lamp.json"]).toContain('"intensity": 1e999');
	expect(JSON.parse(after["meshes/box.json"]!)).toMatchObject({
		meshes: [{ name: "Other box", scaling: [1, "wide", 1], mine: 2, instances: [{}, { rotation: ["askew"], mine: 5 }] }],
		mine: { deep: [2] },
		materials: [{ alpha: "very", mine: 3 }],
	});
	expect(JSON.parse(after["meshes/collider.json"]!).meshes).toMatchObject([{ name: "Other collider", visibility: "hardly", mine: 4 }]);
	// Now the user sets the value that was wrong. It replaces "far away" with [3, 0, 0], while the
	// unknown key beside it still stays.
	(scene.getNodeById("group") as TransformNode).position.x = 3;
	expect(await save()).toBe(true);
	expect(JSON.parse((await readFolder())["nodes/group.json"]!)).toMatchObject({ position: [3, 0, 0], mine: { deep: [1] } });
});

// The names are hard to use in file names. 60 runners are 120 UTF-16 units and 240 UTF-8 bytes; 99
// letters and a runner put a surrogate pair across the hundredth unit, where a cut would split it;
// 120 Chinese characters take 360 bytes, more than the 255 that common file systems allow. The
// last two hold path separators and characters that Windows forbids.
test.each(["🏃".repeat(60), `${"x".repeat(99)}🏃`, "走".repeat(120), "../../up", "a\\b:c?"])(
	"an animation may be called %s",
	async (name) => {
		await createScene();
		const { scene, save } = await openScene();
		scene.animationGroups[0]!.name = name;
		// The first save stores the group under its new name; the second comes after an edit of
		// another object and must still find and keep that file. The sphere gets a different name
		// each time, so there is something to write.
		for (const position of [1, 2]) {
			scene.getNodeById("sphere")!.name = `Ball ${position}`;
			expect(await save()).toBe(true);
			const { scene: reopened, lines } = await openScene();
			expect(trouble(lines)).toEqual([]);
			expect(reopened.animationGroups.map((group) => group.name)).toContain(name);
		}
	},
);

test("a save while the user looks through a mesh at its collider changes nothing", async () => {
	const { saved } = await createScene();
	const { scene, save } = await openScene();
	// Fading and the visible collider belong to the view alone. The save has to write the values
	// from before, although the live meshes differ at that moment.
	setFaded(scene.getNodeById("box") as Mesh, true);
	(scene.getNodeById("collider") as Mesh).isVisible = true;
	expect(await save()).toBe(true);
	expect(compare(saved, await readFolder())).toEqual([]);
});

test("files of kinds that can't be read here stay as they are", async () => {
	await createScene();
	const unknown: Folder = {
		"splats/fire.json": '{ "name": "Fire" }',
		"hedges/ground.json": '{"name":"Ground","uniqueId":77}',
		"hedges/ground.korvalebinaryhedgedata": "bytes",
		"meshes/splat.json": '{"type":"GaussianSplattingMesh","id":"splat"}',
		"splats/splat.korvalebinarysplatdata": "bytes",
	};
	// A mesh hangs under one of them, and effects are set for a camera.
	const config = JSON.parse((await readFolder())["config.json"]!);
	config.rendering[0].ssao2RenderingPipeline = { samples: 8 };
	config.physics = { gravity: [0, -981, 0] };
	const twin = JSON.parse((await readFolder())["meshes/twin.json"]!);
	// 77 is the uniqueId in hedges/ground.json, an object that doesn't load here. The parent is
	// noted in the mesh record and in the metadata of the file, so both are set.
	twin.meshes[0].metadata.parentId = 77;
	twin.metadata.parentId = 77;
	// Later keys win in this spread, so the edited config and twin replace the versions just read.
	const before = {
		...(await readFolder()),
		...unknown,
		"config.json": JSON.stringify(config, null, 4),
		"meshes/twin.json": JSON.stringify(twin, null, 4),
	};
	await writeFolder(before);

	const { scene, save, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	scene.getNodeById("sphere")!.name = "Ball";
	expect(await save()).toBe(true);
	// Only the renamed sphere may differ. The twin, whose parent can't be found, and the settings
	// for unknown effects keep their exact text.
	expect(compare(before, await readFolder())).toEqual(["meshes/sphere.json"]);
});

describe("a damaged file costs only itself", () => {
	/** One file of each kind, and what else the save may change: those who refer to its object. */
	const damaged: Record<string, string> = {
		"nodes/group.json": "",
		"meshes/box.json": "",
		"lods/sphere-lod0.json": "",
		"geometries/box-geometry.korvalebinarymeshdata": "box.json",
		"geometries/sphere-near-geometry.korvalebinarymeshdata": "sphere-lod0.json",
		"skeletons/skeleton.json": "",
		"morphTargetManagers/morphed.json": "",
		"morphTargets/taller.korvalebinarymeshdata": "morphed.json",
		"lights/sun.json": "",
		"shadowGenerators/sun-shadows.json": "",
		"cameras/camera-1.json": "",
		"nodeParticleSystemSets/campfire.json": "",
		"animationGroups/Walk_run_1042.json": "",
	};

	test.each(Object.entries(damaged))("%s", async (name, reportedName) => {
		const { saved } = await createScene();
		// An animation file's name ends in a number, so the test takes the first such file that
		// was really saved instead of the name in the table.
		const groups = Object.keys(saved).filter((file) => file.startsWith("animationGroups/"));
		const file = name.startsWith("animationGroups/") ? groups[0]! : name;
		expect(Object.keys(saved)).toContain(file);
		// Half of the text is cut off. At an odd length slice() rounds the index down: 101
		// characters leave 50. For a JSON file this means that it no longer parses.
		const before = { ...saved, [file]: saved[file]!.slice(0, saved[file]!.length / 2) };
		await writeFolder(before);

		const { scene, save, lines } = await openScene();
		// An empty entry in the table means that the message names the damaged file itself. For
		// binary data it names the JSON file that refers to it, as box.json does for the geometry
		// of the box.
		expect(trouble(lines).join("\n")).toContain(reportedName || file.split("/").at(-1));
		expect(scene.getNodeById("torch")).not.toBeNull();

		// The torch has no part in the damage. Editing it gives the save something to write while
		// the broken file has to stay untouched.
		(scene.getNodeById("torch") as unknown as { intensity: number }).intensity = 3;
		await save();
		const after = await readFolder();
		expect(after[file]).toBe(before[file]);
		// No file may be added or removed, not even those that belong to the object that failed to
		// load.
		expect(Object.keys(after)).toEqual(Object.keys(before));

		// Once it is repaired, all is as it was.
		await writeFile(join(scenePath(), file), saved[file]!, "latin1");
		const { scene: mended } = await openScene();
		// The torch's new intensity is still on disk for the mended scene, but describeScene()
		// leaves it out, so the two can be compared. reopen() overwrites the folder, which is
		// harmless as the mended scene is already loaded.
		expect(describeScene(mended)).toEqual(describeScene((await reopen(saved)).scene));
	});

	// These values are only used after their file was read: to compare vertices, to gather lights, to draw, to save.
	test.each<[string, string, unknown]>([
		["meshes/box.json", "_binaryInfo", null],
		["meshes/box.json", "boundingBoxMinimum", 7],
		["lights/lamp.json", "position", null],
		["config.json", "clusteredLight", { lights: 7 }],
	])("%s with a damaged %s", async (name, key, value) => {
		const { saved } = await createScene();
		const file = JSON.parse(saved[name]!);
		// A mesh file keeps its record in the first entry of meshes, while a light file and the
		// config are the record themselves.
		Object.assign(file.meshes?.[0] ?? file, { [key]: value });
		await writeFolder({ ...saved, [name]: JSON.stringify(file, null, 4) });
		const { scene, save, lines } = await openScene();
		expect(trouble(lines).join("\n")).toContain(name.split("/").at(-1));
		// Drawing a frame makes the scene use what was loaded, so a bad value that slipped through
		// would throw here.
		scene.render();
		(scene.getNodeById("torch") as unknown as { intensity: number }).intensity = 3;
		expect(await save()).toBe(true);
		const after = JSON.parse((await readFolder())[name]!);
		expect((after.meshes?.[0] ?? after)[key]).toEqual(value);
	});

	test("whichever array of a mesh or a morph target has a damaged count", async () => {
		// Each entry turns a healthy count into a wrong one: a count of 24 becomes 48 under "too
		// large". With undefined the key vanishes from the written JSON.
		const damages: Record<string, (count: number) => unknown> = {
			"too large": (count) => count * 2,
			negative: () => -3,
			"not a number": () => "many",
			zero: () => 0,
			missing: () => undefined,
		};
		const { editor, scene } = createSceneEditor();
		/** By the name of its file: gives an array of the record another count. */
		const changes = new Map<string, (record: PlainRecord) => void>();
		for (const [damage, change] of Object.entries(damages)) {
			for (const key of [...binaryAttributes.map(({ descriptor }) => descriptor), "subMeshesAttrDesc"]) {
				// Meshes that share a file may name more parts than it has.
				if (key !== "subMeshesAttrDesc" || damage !== "too large") {
					// Each pair of array and damage gets a mesh of its own, so one save and one
					// opening cover all of them, and the file name tells which pair failed.
					createFullMesh(`${key} ${damage}`, scene);
					changes.set(`meshes/${key} ${damage}.json`, ({ meshes: [{ _binaryInfo, _furtherBinaryInfo }] }) => {
						// The description of an array is in one of two records, depending on the
						// array, so the second is asked when the first doesn't have it.
						const array = _binaryInfo[key] ?? _furtherBinaryInfo[key];
						array.count = change(array.count);
					});
				}
			}
			for (const key of binaryMorphArrays) {
				createFullMesh(`${key} ${damage}`, scene);
				changes.set(`morphTargetManagers/${key} ${damage}.json`, ({ targets: [target] }) => {
					// Morph targets keep their counts as flat keys, such as positionsCount for an
					// array called positions, and not in a nested record as meshes do.
					target[`${key}Count`] = change(target[`${key}Count`]);
				});
			}
		}
		expect(await saveScene(editor, project(), scenePath())).toBe(true);
		const saved = await readFolder();
		// A copy, so that saved keeps the healthy records. They are needed at the end to repair
		// the files.
		const damaged = { ...saved };
		for (const [name, change] of changes) {
			const record = JSON.parse(saved[name]!);
			change(record);
			damaged[name] = JSON.stringify(record, null, 4);
		}

		const { scene: opened, save, lines } = await reopen(damaged);
		const told = trouble(lines).join("\n");
		// Lists the damaged files that no message names, so a failure shows which ones went
		// unnoticed.
		expect([...changes.keys()].filter((name) => !told.includes(`file "${name.split("/")[1]}"`))).toEqual([]);
		// Moving each mesh that did load makes the save write its file, including meshes that lost
		// only their morph targets.
		for (const mesh of opened.meshes) {
			mesh.position.x = 7;
		}
		await save();
		const after = await readFolder();
		// Mesh files outside this set may change, since their meshes were moved. The damaged
		// records and all binary data must not, even where an array couldn't be read.
		const isKept = (name: string) => changes.has(name) || name.endsWith(".korvalebinarymeshdata");
		expect(compare(damaged, after).filter(isKept)).toEqual([]);

		// Only the records are repaired; the binary files are those that the save left. If it had
		// written shortened arrays, the scene wouldn't be whole again.
		const { scene: mended, lines: news } = await reopen({
			...after,
			...Object.fromEntries([...changes.keys()].map((name) => [name, saved[name]!])),
		});
		expect(trouble(news)).toEqual([]);
		const describeArrays = ({ meshes }: Scene) =>
			new Map(
				(meshes as Mesh[]).map(({ id, geometry, subMeshes, morphTargetManager }) => [
					id,
					[
						vertexKinds.map(({ kind }) => geometry?.getVerticesData(kind)),
						geometry?.getIndices(),
						subMeshes.length,
						binaryMorphArrays.map((key) => morphTargetManager?.getTarget(0)[key]),
					],
				]),
			);
		// The meshes were moved to 7 in between, which doesn't matter: only arrays and the number
		// of submeshes are compared, against the scene that was built in memory.
		expect(describeArrays(mended)).toEqual(describeArrays(scene));
	});

	/** With every array that files can hold. */
	function createFullMesh(id: string, scene: Scene) {
		const mesh = MeshBuilder.CreateBox(id, {}, scene);
		// Mesh, geometry and morph target take the same id, which gives their files the names that
		// the table of changes counts on.
		mesh.id = id;
		mesh.geometry!.id = id;
		// Fills in the kinds that a plain box lacks but files can hold. With 24 vertices, a kind
		// of size 2 gets 48 ones.
		for (const { kind, key, size } of vertexKinds) {
			if (binaryAttributes.some((attribute) => attribute.key === key) && !mesh.isVerticesDataPresent(kind)) {
				mesh.setVerticesData(kind, new Float32Array(mesh.getTotalVertices() * size).fill(1));
			}
		}
		// Has to follow the loop above: the target is made from the mesh's arrays, so kinds added
		// later would not be in it.
		const target = MorphTarget.FromMesh(mesh, id, 0.5);
		target.id = id;
		mesh.morphTargetManager = new MorphTargetManager(scene);
		mesh.morphTargetManager.addTarget(target);
	}

	async function reopen(folder: Folder) {
		await writeFolder(folder);
		return openScene();
	}

	// Sums up how objects hang together rather than their values. Nodes that aren't meshes give
	// undefined for the mesh fields, and getLODLevels is called only where it exists.
	const describeScene = (scene: Scene) => ({
		nodes: [...scene.transformNodes, ...scene.meshes, ...scene.lights, ...scene.cameras].map((node) => [
			node.name,
			node.parent?.id,
			(node as Mesh).skeleton?.id,
			(node as Mesh).morphTargetManager?.numTargets,
			(node as Mesh).getLODLevels?.().length,
		]),
		shadows: scene.lights.map((light) =>
			light
				.getShadowGenerator()
				?.getShadowMap()
				?.renderList?.map(({ id }) => id),
		),
		animations: scene.animationGroups.map((group) => group.targetedAnimations.length),
	});
});

test("what refers to a missing object is complete again when that returns, whatever was saved in between", async () => {
	const { saved, scene: first } = await createScene();
	const config = JSON.parse(saved["config.json"]!);
	config.rendering.find(({ cameraId }: PlainRecord) => cameraId === "camera-1").ssao2RenderingPipeline = { samples: 8 };
	const [group] = Object.keys(saved).filter((name) => name.startsWith("animationGroups/"));
	// The ids of the animated nodes. The file of the first one is among those taken away, so one
	// of the two tracks loses its target.
	const tracks = first.animationGroups[0]!.targetedAnimations.map(({ target }) => (target as Node).id);
	const absent: Folder = {};
	const before: Folder = { ...saved, "config.json": JSON.stringify(config, null, 4) };
	for (const name of [
		"cameras/camera-1.json",
		"lods/sphere-lod0.json",
		"nodes/group.json",
		...Object.keys(saved).filter((name) => name.endsWith(`/${tracks[0]}.json`)),
	]) {
		// Moves the file from one record to the other, so that the folder is first written without
		// it and it can be put back unchanged later.
		absent[name] = before[name]!;
		delete before[name];
	}
	await writeFolder(before);
	const { scene, save } = await openScene();
	// Those that refer to absent objects are edited, as the lamp to its group and the sphere to
	// its level. Their files are written while the reference leads nowhere, which is when it could
	// be lost.
	for (const id of ["sphere", "lamp", "sun"]) {
		scene.getNodeById(id)!.name = `Other ${id}`;
	}
	// Does the same for config.json, whose entry for camera-1 belongs to a camera that isn't there
	// at the moment.
	scene.fogDensity = 0.5;
	expect(await save()).toBe(true);
	await writeFolder({ ...(await readFolder()), ...absent });

	const { scene: complete, lines } = await openScene();
	expect(trouble(lines)).toEqual([]);
	expect(complete.getNodeById("lamp")!.parent?.id).toBe("group");
	expect((complete.getNodeById("sphere") as Mesh).getLODLevels()).toHaveLength(3);
	expect(complete.animationGroups[0]!.targetedAnimations).toHaveLength(2);
	// Looks at the file as well, as the track without a target must have stayed in it.
	expect(JSON.parse((await readFolder())[group!]!).targetedAnimations).toHaveLength(2);
	const { rendering } = await readSettings();
	expect(rendering.find(({ cameraId }: PlainRecord) => cameraId === "camera-1").ssao2RenderingPipeline).toEqual({ samples: 8 });
});

const readSettings = async () => JSON.parse((await readFolder())["config.json"]!);

test.each([
	[{ fog: null }, ["fog"]],
	[{ clearColor: "red" }, ["clearColor"]],
	[{ animations: [null] }, ["animations"]],
	[{ animationGroups: [null] }, ["animationGroups"]],
	[{ fog: { fogEnabled: true, fogEnd: "far", density: { mine: 1 } }, mine: [1] }, ["fog", "mine"]],
])("settings such as %j cost only themselves, and stay until somebody sets them anew", async (wrong, kept) => {
	const { saved } = await createScene();
	// Whole keys are replaced, so in the cases with fog the healthy fog settings are gone too, and
	// not merely mixed with the wrong ones.
	const settings = { ...JSON.parse(saved["config.json"]!), ...wrong };
	await writeFolder({ ...saved, "config.json": JSON.stringify(settings, null, 4) });
	const { scene, save, lines } = await openScene();
	expect(trouble(lines).join()).toMatch(/Failed to load configuration file "config.json"/);
	// A setting beside the damaged one still arrives, so the rest of the file was used in spite of
	// the message.
	expect(scene.ambientColor.asArray()).toEqual(settings.ambientColor);
	scene.getNodeById("torch")!.name = "Other torch";
	// Makes the save write config.json. The damaged keys have to come through that, although the
	// scene holds no usable value for them.
	scene.ambientColor.r = 0.75;
	expect(await save()).toBe(true);
	const after = await readSettings();
	expect(after.ambientColor[0]).toBe(0.75);
	for (const key of kept) {
		expect(after[key]).toEqual(settings[key]);
	}
	// Setting a fog value replaces even a fog entry that was null or partly wrong, so what the
	// user sets wins over what was kept.
	scene.fogDensity = 0.5;
	expect(await save()).toBe(true);
	expect((await readSettings()).fog).toMatchObject({ fogDensity: 0.5 });
});

test("a number that is too large stays what it was", async () => {
	const { saved } = await createScene();
	// Replaced in the text, because an infinite number can't be written by JSON.stringify.
	await writeFolder({ ...saved, "config.json": saved["config.json"]!.replace(/"fogStart": \d+/, '"fogStart": 1e999') });
	const { scene, save, lines } = await openScene();
	expect(trouble(lines).join()).toMatch(/fog.fogStart/);
	// The number isn't taken over as Infinity; the scene has 0 instead.
	expect(scene.fogStart).toBe(0);
	// Changes a neighbour in the same fog entry, so the entry is written anew and the literal
	// beside it has to be carried along.
	scene.fogDensity = 0.5;
	expect(await save()).toBe(true);
	expect((await readFolder())["config.json"]).toContain('"fogStart": 1e999');
});

test("settings that can't be read are written anew, and the old ones go to the trash", async () => {
	const { saved } = await createScene();
	const config = saved["config.json"]!;
	const other = config.replace(/"fogMode": 3/, '"fogMode": 2');
	// The last brace is cut off here and added again in the table below. Between them, the fogMode
	// line becomes a merge conflict with 3 on one side and 2 on the other.
	const conflict = `${config.slice(0, -1)}`.replace(/ {8}"fogMode": 3,\n/, (line) =>
		["<<<<<<< HEAD\n", line, "=======\n", line.replace("3", "2"), ">>>>>>> other branch\n"].join(""),
	);
	// Makes sure that the config does hold fogMode 3. Otherwise the conflict might not have been
	// inserted, and the test would run on a healthy file.
	expect(other).not.toBe(config);
	// With conflict marks, the settings are still read and the first side counts, hence 3. Cut off
	// after 300 characters, the file leaves fogMode at 0.
	for (const [damaged, fogMode] of [
		[`${conflict}}`, 3],
		[config.slice(0, 300), 0],
	] as const) {
		await writeFolder({ ...saved, "config.json": damaged });
		const { scene, save, lines } = await openScene();
		expect(trouble(lines).join()).toMatch(/"config.json"/);
		expect(scene.fogMode).toBe(fogMode);
		scene.getNodeById("torch")!.dispose();
		expect(await save()).toBe(true);
		expect(trouble(lines).at(-1)).toMatch(/Could not be read, and was replaced.*config\.json/);
		expect(trouble(lines).join()).not.toMatch(/another program/);
		const { scene: reopened, lines: later } = await openScene();
		expect(trouble(later)).toEqual([]);
		expect(reopened.getNodeById("torch")).toBeNull();
		// The trash holds the damaged text unchanged, so what was in it can still be recovered by
		// hand.
		expect(await readFile(join(project(), "trash/config.json"), "latin1")).toBe(damaged);
	}
});

test("a new scene begins with a few objects, and keeps them from its first save on", async () => {
	// The stored position is far off, at 90,000. A new scene must not use it, which the check for
	// z = 0 below shows.
	const editorCamera = { name: "camera", type: "EditorCamera", position: [0, 0, 90_000] };
	const config = { newScene: true, metadata: {}, environment: {}, fog: {}, editorCamera };
	await writeFile(join(scenePath(), "config.json"), JSON.stringify(config));
	const list = ({ meshes, lights, cameras }: Scene) => [...meshes, ...lights, ...cameras].map(({ name }) => name).sort();
	const { scene, save } = await openScene();
	expect(list(scene)).toEqual(expect.arrayContaining(["box", "ground", "sun", "New Free Camera"]));
	expect(scene.activeCamera!.globalPosition.z).toBe(0);
	expect(
		scene.lights
			.find(({ name }) => name === "sun")
			?.getShadowGenerator()
			?.getShadowMap()?.renderList,
	).toEqual([scene.meshes.find(({ name }) => name === "box")]);
	expect(await save()).toBe(true);
	// Without the mark, the next opening doesn't add the first objects a second time. The lists of
	// names compared below would show the doubles.
	expect((await readFolder())["config.json"]).not.toContain("newScene");
	expect(list((await openScene()).scene)).toEqual(list(scene));
});

test("a folder that can't be listed doesn't count as empty", async () => {
	await createScene();
	await clean(join(scenePath(), "meshes"));
	// A plain file takes the place of the folder, so listing it fails with ENOTDIR and not with
	// the ENOENT of a folder that doesn't exist. Taken as empty, it would look as if the scene had
	// no meshes.
	await writeFile(join(scenePath(), "meshes"), "");
	await expect(openScene()).rejects.toThrow(/ENOTDIR/);
});

test("an old path of a moved asset doesn't come back with a later edit", async () => {
	const { saved } = await createScene();
	const group = JSON.parse(saved["nodes/group.json"]!);
	// Script keys are relative to src, so crane.ts here is src/crane.ts in the recorded move.
	group.metadata.scripts = [{ key: "crane.ts" }];
	await writeFolder({ ...saved, "nodes/group.json": JSON.stringify(group) });
	await recordMoves(project(), new Map([["src/crane.ts", "src/machines/crane.ts"]]), async () => []);
	const { scene, save } = await openScene();
	// As another window's save leaves it.
	await forgetMoves(project(), await listRecordedMoves(project()));
	scene.getNodeById("group")!.name = "Other group";
	expect(await save()).toBe(true);
	expect((await readFolder())["nodes/group.json"]).toContain('"machines/crane.ts"');
});

test("backups beside the files of objects are no objects, and another scene in the folder stays whole", async () => {
	const { saved } = await createScene();
	const folder: Folder = { ...saved, "meshes/box.json.orig": saved["meshes/box.json"]!, "lights/sun.json~": saved["lights/sun.json"]! };
	await writeFolder(folder);
	const { scene, save, lines } = await openScene();
	expect([scene.meshes.filter(({ name }) => name === "Box").length, scene.lights.filter(({ name }) => name === "Sun").length]).toEqual([
		1, 1,
	]);
	expect(trouble(lines)).toEqual([]);
	// Created only after the scene was opened, so the save comes upon a folder that the window
	// hasn't seen. It even holds a mesh file with the ids of the box.
	const inside = join(scenePath(), "house.scene");
	await mkdir(join(inside, "meshes"), { recursive: true });
	await writeFile(join(inside, "config.json"), "{}");
	await writeFile(join(inside, "meshes/wall.json"), saved["meshes/box.json"]!);
	expect(await save()).toBe(true);
	// The record includes both backups, so they have to be there with their text unchanged, as do
	// the files of the inner scene.
	expect(await readFolder()).toMatchObject({
		...folder,
		"house.scene/config.json": "{}",
		"house.scene/meshes/wall.json": saved["meshes/box.json"],
	});
	expect(trouble(lines).join()).toContain("house.scene");
});

test("lamps stay in the clustered container, though the scene's settings come from a version that had none", async () => {
	const { saved } = await createScene();
	// Takes clusteredLight out of the settings; the variable _ only receives what is left out.
	const { clusteredLight: _, ...settings } = JSON.parse(saved["config.json"]!);
	await writeFolder({ ...saved, "config.json": JSON.stringify(settings) });
	const { editor, scene, save } = await openScene();
	// Without the setting, nothing on disk says that this lamp belongs in the container, so it is
	// put there by hand. The save must then store that in settings that had no such key.
	editor.layout.preview.clusteredLightContainer!.addLight(scene.getLightById("one-of-many")!);
	expect(await save()).toBe(true);
	const reopened = await openScene();
	expect(reopened.editor.layout.preview.clusteredLightContainer!.lights.map(({ id }) => id)).toEqual(["one-of-many"]);
});
