/*
 * Runs the tool handlers for assets, materials, animations, particles and sounds against files on
 * disk and a scene editor made anew for each test. A test writes its files with one helper, calls
 * a tool by name with another, and then checks the returned record, the files in the project and
 * the objects in the scene. The current editor and the project's path are shared by the whole
 * module and set again before each test, so the helpers must be called from within a test.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type AbstractMesh, FileReading, MeshBuilder, type PBRMaterial, type PlainRecord, Quaternion, TransformNode } from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { letterAsObj } from "../../../tests/support/letter-f.ts";
import { createSceneEditor, type SceneEditor } from "../../../tests/support/scene-editor.ts";
import { project, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import type { Editor } from "../../editor/main.tsx";
import { loadImportedSceneFile, type OnMissing } from "../../loader/import.ts";
import { moveAssets } from "../../project/moves/move-assets.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { materialTypesCatalog } from "../material-types.ts";
import { animationsHandlers } from "./animations.ts";
import { assetsHandlers } from "./assets.ts";
import { materialsHandlers } from "./materials.ts";
import { particlesAndSoundsHandlers } from "./particles-and-sounds.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

// Stands before the beforeEach below, which already asks for project().
startWithSceneFolder();

const handlers = { ...assetsHandlers, ...materialsHandlers, ...animationsHandlers, ...particlesAndSoundsHandlers };
let window: SceneEditor;

beforeEach(() => {
	projectConfiguration.path = join(project(), "project.kvleditor");
	window = createSceneEditor();
	// The refresh does nothing and resolves at once, so a handler that waits for the assets panel
	// can go on.
	Object.assign(window.editor.layout, { assets: { refresh: async () => {} } });
	Object.assign(window.editor.state, { projectPath: projectConfiguration.path });
	Object.assign(window.editor.layout.inspector, { state: {} });
});

/**
 * Being async, it turns an error that a handler throws at once, as create_animation does, into a
 * rejected promise, which `rejects.toThrow` needs. It reads `window` at the time of the call and
 * so gets the editor of the running test.
 */
const call = async (name: keyof typeof handlers, data: PlainRecord = {}) =>
	(await handlers[name](window.scene, data, { editor: window.editor as Editor })) as PlainRecord;

/**
 * Joining ".." to a file's path gives its folder: "assets/wood.png" leads to "assets". An existing
 * file is overwritten, which some tests use to change an asset.
 */
function write(name: string, content = "x") {
	mkdirSync(join(project(), name, ".."), { recursive: true });
	writeFileSync(join(project(), name), content);
}

test("each kind of material gets a file of its own, two at once get two names", async () => {
	for (const { type, className, keyProperties } of materialTypesCatalog) {
		const { id } = await call("create_material", { type });
		const material = window.scene.getMaterialById(id)!;
		expect(material.getClassName()).toBe(className);
		// "tileSize", "metallic (0..1)", "normalTextureX/Y/Z"
		const missing = keyProperties.filter((text) => !(/^\w+/.exec(text)![0] in material));
		// Only the leading word of each text is looked up, so "metallic (0..1)" is checked as
		// "metallic". Passing the type as a message tells which material of the loop failed.
		expect(missing, type).toEqual([]);
	}
	// Both calls start before either has finished, so they compete for one file name. The slashes
	// in "a/../b" become underscores, which keeps the name from changing the folder, and
	// "new/deep" doesn't exist beforehand. The paths are sorted because either call may get the
	// plain name.
	const made = await Promise.all([1, 2].map(() => call("create_material", { type: "pbr", name: "a/../b", folder: "new/deep" })));
	expect(made.map(({ path }) => path).sort()).toEqual(["new/deep/a_.._b 1.material", "new/deep/a_.._b.material"]);
	// Taken before the two refused calls, to show that neither leaves a material behind in the
	// scene.
	const count = window.scene.materials.length;
	await expect(call("create_material", { type: "pbr", folder: "../out" })).rejects.toThrow("not a path inside");
	await expect(call("create_material", { type: "wood" })).rejects.toThrow("Unknown material type: wood");
	expect(window.scene.materials).toHaveLength(count);
	await call("set_material_properties", { materialId: made[0]!["id"], properties: { albedoColor: [1, 0, 0], metallic: 1 } });
	expect((window.scene.getMaterialById(made[0]!["id"]) as PBRMaterial).albedoColor.asArray()).toEqual([1, 0, 0]);
	write("assets/bumps.exr");
	write("assets/sky.env");
	const wear = (texturePath: string) =>
		call("assign_texture_to_material", { materialId: made[0]!["id"], texturePath, channel: "bumpTexture" });
	await wear("assets/bumps.exr");
	const bumpy = window.scene.getMaterialById(made[0]!["id"]) as PBRMaterial;
	// An .exr in a surface channel has to load as a flat image, not as a cube.
	expect(bumpy.bumpTexture!.isCube).toBe(false);
	// A scale set on the old texture must carry over to the one that replaces it.
	Object.assign(bumpy.bumpTexture!, { uScale: 3 });
	write("assets/bumps.tga");
	await wear("assets/bumps.tga");
	expect(bumpy.bumpTexture).toMatchObject({ name: "assets/bumps.tga", uScale: 3 });
	write("assets/lamp.png");
	await call("assign_texture_to_material", { materialId: made[0]!["id"], texturePath: "assets/lamp.png", channel: "emissiveTexture" });
	// The test sets no emissive colour itself; assigning the texture has to make it white.
	expect((window.scene.getMaterialById(made[0]!["id"]) as PBRMaterial).emissiveColor.asArray()).toEqual([1, 1, 1]);
	const slips = { texturePath: "assets/bumps.exr", channel: "normalTexture" };
	// A channel that the material doesn't have is reported back instead of refused, as with a
	// misspelt property of an animation.
	expect(await call("assign_texture_to_material", { materialId: made[0]!["id"], ...slips })).toMatchObject({
		unknownProperties: ["normalTexture"],
	});
	await expect(wear("assets/sky.env")).rejects.toThrow("not an image that can lie on a surface");
	// These names can be found on a material by inheritance or as a method, so a mere `in` test
	// would take them for channels.
	for (const channel of ["constructor", "__proto__", "dispose"]) {
		await expect(call("assign_texture_to_material", { materialId: made[0]!["id"], texturePath: "x.png", channel })).rejects.toThrow();
	}
});

test("assets are listed by kind, and imported with what lies beside them", async () => {
	write("assets/wood/Wood.PNG");
	write("assets/wood/editor_preview.jpg");
	write("assets/level.navmesh/config.json", "{}");
	write("assets/node_modules/x.png");
	const { assets } = await call("list_assets");
	// The navmesh is a folder that counts as one asset, so its config.json gets no row, and
	// nothing under node_modules turns up. The extension is matched whatever its case, as
	// "Wood.PNG" shows. Sorting makes the result independent of the order in which the folder is
	// read.
	expect(assets.map(({ path, type, hasPreview }: PlainRecord) => [path, type, hasPreview]).sort()).toEqual([
		["assets/level.navmesh", "navmesh", false],
		["assets/wood/Wood.PNG", "texture", true],
		["assets/wood/editor_preview.jpg", "texture", true],
	]);
	await expect(call("get_asset_preview", { path: "assets/level.navmesh" })).rejects.toThrow("No preview found");
	// The image data is the default content of `write`, a single byte, in base64.
	expect(await call("get_asset_preview", { path: "assets/wood/editor_preview.jpg" })).toEqual({
		imageBase64: "eA==",
		mimeType: "image/jpeg",
	});

	write(
		"elsewhere/chair.gltf",
		JSON.stringify({ buffers: [{ uri: "chair%20data.bin" }, { uri: "../secret.bin" }], images: [{ uri: "data:," }] }),
	);
	write("elsewhere/chair data.bin");
	// Exists on purpose: the import has to leave it out because it lies above the model's folder,
	// not because it can't be found.
	write("secret.bin");
	const sourcePath = join(project(), "elsewhere/chair.gltf");
	// Of the three URIs only the first brings a file along. It is decoded from "chair%20data.bin"
	// to find the file, and the data URI holds its content itself. A model with resources gets a
	// folder of its own here.
	expect(await call("import_asset", { sourcePath, folder: "assets/models" })).toMatchObject({
		path: "assets/models/chair/chair.gltf",
		resources: ["assets/models/chair/chair data.bin"],
	});
	// It uses the data that came with it, though the original lies in the project, too.
	expect(readFileSync(join(project(), "assets/models/chair/chair.gltf"), "utf8")).toContain('"uri":"chair%20data.bin"');
	// The folder is taken relative to assets, with or without a leading slash. As "chair" is taken
	// by the first import, the whole folder gets a number and the files in it keep their names.
	expect(await call("import_asset", { sourcePath, folder: "/models" })).toMatchObject({ path: "assets/models/chair 1/chair.gltf" });
	// Each row pairs a request with a part of the error it must cause. The last one passes a
	// folder as the source.
	const refused: [PlainRecord, string][] = [
		[{ sourcePath, folder: "../src" }, "must be located in the assets folder"],
		[{ sourcePath, name: "a/b.gltf" }, "must be a file name"],
		[{ sourcePath, name: "run.sh" }, "Only assets can be imported"],
		[{ sourcePath: project() }, "Only files can be imported"],
	];
	for (const [data, message] of refused) {
		await expect(call("import_asset", data)).rejects.toThrow(message);
	}
});

/**
 * Both kits have a texture at the same relative path but with different content. The town's .mtl
 * also names three files that must not come along: one that doesn't exist, one outside the kit and
 * one that is no image. Its first map has an option with three numbers before a file name with a
 * space, so the line can't simply be split at spaces. Using toGlb up here works because function
 * declarations are hoisted.
 */
const kit = {
	"town/house.obj": "mtllib house.mtl\n",
	"town/house.mtl": "newmtl wall\nmap_Kd -s 2 2 1 Textures/color map.png\nmap_Bump gone.png\nmap_Ks ../secret.png\nmap_Ke notes.txt\n",
	"town/Textures/color map.png": "the town's",
	"town/car.glb": toGlb('{ "images": [{ "uri": "Textures/color%20map.png" }] }'),
	"town/notes.txt": "private",
	"secret.png": "private",
	"farm/barn.glb": toGlb('{ "images": [{ "uri": "Textures/color%20map.png" }] }'),
	"farm/Textures/color map.png": "the farm's",
};

/** The beginning of a file is all that tells what it names. */
function toGlb(json: string): string {
	// Twenty bytes are the 12 of the GLB header and the 8 that introduce the first chunk, whose
	// length belongs at offset 12. The text is later written as UTF-8, so it stays intact only
	// while each byte is below 128; the JSON used here is 53 characters long.
	const head = Buffer.alloc(20);
	head.write("glTF");
	head.writeUInt32LE(json.length, 12);
	return head.toString("latin1") + json;
}

test("a model comes with the files that it names, and never with those of another kit or from elsewhere", async () => {
	for (const [name, content] of Object.entries(kit)) {
		write(`kits/${name}`, content);
	}
	// Flattens the answer to the model's path, then its resources, then the list of what is
	// missing, so the last element is undefined when nothing lacks.
	const bring = async (name: string, data: PlainRecord = {}) => {
		const { path, resources, missing } = await call("import_asset", {
			sourcePath: join(project(), "kits", name),
			folder: "props",
			...data,
		});
		return [path, ...resources, missing];
	};
	const lacking = ["gone.png", "../secret.png", "notes.txt"];
	expect(await bring("town/house.obj")).toEqual([
		"assets/props/house.obj",
		"assets/props/house.mtl",
		"assets/props/Textures/color map.png",
		lacking,
	]);
	// The town's texture is already there from the house and is the same, so the car shares it: no
	// resource is copied and no folder of its own is needed.
	expect(await bring("town/car.glb")).toEqual(["assets/props/car.glb", undefined]);
	// The barn's texture has the same relative path but other content, so the model moves into its
	// own folder instead of overwriting the town's or wearing it.
	expect(await bring("farm/barn.glb")).toEqual(["assets/props/barn/barn.glb", "assets/props/barn/Textures/color map.png", undefined]);
	expect(readFileSync(join(project(), "assets/props/Textures/color map.png"), "utf8")).toBe("the town's");

	write("kits/town/Textures/color map.png", "the town's, newer");
	// With `overwrite` the house keeps its path, and only resources whose content differs are
	// copied: the texture is listed, the unchanged .mtl isn't.
	expect(await bring("town/house.obj", { overwrite: true })).toEqual([
		"assets/props/house.obj",
		"assets/props/Textures/color map.png",
		lacking,
	]);
});

test("a file that takes the name of one that the user has moved is not mistaken for it, and two at once get two names", async () => {
	write("assets/wood.png");
	write("assets/level.cinematic", '"assets/wood.png"');
	write("elsewhere/wood.png");
	const [from, to] = ["wood.png", "oak.png"].map((name) => join(project(), "assets", name)) as [string, string];
	// An empty list is expected from the move, after which the path assets/wood.png is free for
	// the import.
	expect(await moveAssets(window.editor, [{ from, to }])).toEqual([]);
	const sourcePath = join(project(), "elsewhere/wood.png");
	const imported = await Promise.all([1, 2].map(() => call("import_asset", { sourcePath })));
	expect(imported.map(({ path }) => path)).toEqual(["assets/wood.png", "assets/wood 1.png"]);
	// The cinematic has to name the moved file even though a new wood.png now lies at the path it
	// used to name.
	expect(readFileSync(join(project(), "assets/level.cinematic"), "utf8")).toBe('"assets/oak.png"');
});

test("an imported copy of a menu is another menu for scenes", async () => {
	write("assets/menu.gui", '{"uniqueId": 7}');
	const { absolutePath } = await call("import_asset", { sourcePath: join(project(), "assets/menu.gui") });
	// The copy must not keep the id 7 of its source, or scenes couldn't tell the two menus apart.
	expect(JSON.parse(readFileSync(absolutePath, "utf8")).uniqueId).not.toBe(7);
});

test("a model of several parts, or on a node without a form, is placed whole", async () => {
	const { scene } = window;
	// The importer returns this same object each time, so the test decides what the next import
	// yields by changing its lists.
	const loaded = { meshes: [] as AbstractMesh[], transformNodes: [] as TransformNode[], lights: [] };
	Object.assign(window.editor.layout.preview, { importSceneFile: async () => loaded });
	write("assets/house.obj");
	loaded.meshes = ["walls", "roof"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	loaded.meshes[1]!.position.y = 3;
	await call("instantiate_mesh_asset", { path: "assets/house.obj", position: [100, 0, 0] });
	// Without a common root every part is shifted by the same amount, so the roof stays 3 above
	// the walls.
	expect(loaded.meshes.map(({ position }) => position.asArray())).toEqual([
		[100, 0, 0],
		[100, 3, 0],
	]);
	// The chained assignment fills the import's list and picks out its one element at once.
	const [body] = (loaded.meshes = [MeshBuilder.CreateBox("body", {}, scene)]);
	const [root] = (loaded.transformNodes = [new TransformNode("root", scene)]);
	body!.parent = root!;
	const { rootNodeId } = await call("instantiate_mesh_asset", { path: "assets/house.obj", name: "Hero", position: [0, 0, 5] });
	expect([rootNodeId, root!.name, root!.position.z, root!.metadata]).toEqual([
		root!.id,
		"Hero",
		5,
		expect.objectContaining({ editorSourceAsset: "assets/house.obj" }),
	]);
	// The body hangs on the root, so only the root is named and moved. Moving both would put the
	// body at 10 instead of 5.
	expect([body!.name, body!.position.z, body!.parent]).toEqual(["body", 0, root]);

	const town = new TransformNode("town", scene);
	town.scaling.set(100, 100, 100);
	loaded.transformNodes = [];
	loaded.meshes = ["walls", "roof"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
	loaded.meshes[1]!.position.y = 300;
	await call("instantiate_mesh_asset", { path: "assets/house.obj", parentName: "town", position: [7, 0, 0] });
	// The position counts in the parent's space, while the model keeps its size in the world.
	// Under a parent scaled by 100, the scaling becomes 1 / 100 = 0.01 and the roof's height 300 /
	// 100 = 3, and the 7 is taken as given.
	expect(loaded.meshes.map(({ position, scaling }) => [position.asArray(), scaling.x])).toEqual([
		[[7, 0, 0], 0.01],
		[[7, 3, 0], 0.01],
	]);
});

test("an animation of a node plays in a group of its own, whatever order its keys have", async () => {
	MeshBuilder.CreateBox("door", {}, window.scene);
	const keys = [
		{ frame: 60, value: 2 },
		{ frame: 0, value: 0 },
	];
	const door = { nodeName: "door", name: "open", targetProperty: "rotation.y" };
	expect(await call("create_animation", { ...door, keys })).toEqual({ name: "open", from: 0, to: 60, targetedAnimationCount: 1 });
	expect(await call("create_animation", { ...door, targetProperty: "heigth", keys })).toMatchObject({ unknownProperties: ["heigth"] });
	await call("create_animation", { ...door, targetProperty: "position", keys: [{ frame: 0, value: [1, 2, 3] }] });
	// Three creations under one name leave one group, as each replaces the one before.
	expect((await call("list_animation_groups"))["groups"]).toHaveLength(1);
	// In turn: no keys at all, a list of two numbers for a property that gives no type, and a path
	// that leads into the prototype.
	for (const wrong of [
		{ keys: [] },
		{ keys: [{ frame: 0, value: [1, 2] }], targetProperty: "nowhere" },
		{ keys, targetProperty: "__proto__.x" },
	]) {
		await expect(call("create_animation", { ...door, ...wrong })).rejects.toThrow();
	}
	expect((await call("list_animation_groups"))["groups"]).toHaveLength(1);
	await expect(call("play_animation_group", { name: "close" })).rejects.toThrow("Animation group not found: close");
	await call("play_animation_group", { name: "open", loop: false });
	await call("stop_animation_group");
});

test("a door of a model opens: what turned it gives way to the angle that is animated, and it keeps its place", async () => {
	const door = new TransformNode("door", window.scene);
	door.rotationQuaternion = Quaternion.FromEulerAngles(0.5, 1, 0);
	const keys = [{ frame: 0, value: 1 }];
	// The refused call has to fail before the node is touched, so the quaternion must still be
	// there afterwards.
	await expect(call("create_animation", { nodeName: "door", name: "open", targetProperty: "rotation.y", keys: [] })).rejects.toThrow();
	expect(door.rotationQuaternion).not.toBeNull();
	await call("create_animation", { nodeName: "door", name: "open", targetProperty: "rotation.y", keys });
	expect(door.rotationQuaternion).toBeNull();
	// Only y is animated, yet the x angle of 0.5 must survive the change from quaternion to
	// angles.
	expect(door.rotation.x).toBeCloseTo(0.5);
	expect(door.rotation.y).toBeCloseTo(1);
});

test("the agent hears what a model lacks, also when it can't be loaded for that", async () => {
	// Copying into a new Uint8Array gives a buffer with exactly the file's bytes; that of a Node
	// Buffer may be a larger, shared pool. The reader is static, so it is reset when the test
	// ends, even if it fails.
	FileReading.read = async (path) => new Uint8Array(readFileSync(path)).buffer;
	onTestFinished(() => {
		FileReading.read = null;
	});
	// Here the real loader does the work, so that it reports missing files through the callback.
	const importSceneFile = (path: string, _isRemote: boolean, onMissing: OnMissing) =>
		loadImportedSceneFile(window.scene, path, window.editor, onMissing);
	Object.assign(window.editor.layout.preview, { importSceneFile });
	write("assets/letter.obj", letterAsObj(100, "letter.mtl"));
	expect(await call("instantiate_mesh_asset", { path: "assets/letter.obj" })).toMatchObject({ missing: ["letter.mtl"] });
	// Once the material file exists, it is read in turn, and the texture it names is the next
	// thing found missing.
	write("assets/letter.mtl", "newmtl ink\nmap_Kd ink.png\n");
	expect(await call("instantiate_mesh_asset", { path: "assets/letter.obj" })).toMatchObject({ missing: ["ink.png"] });

	// Null stands for a model that couldn't be loaded. The error must then tell what is lacking
	// from the file itself: chair.bin exists, so only the image is named, with its %20 decoded.
	Object.assign(window.editor.layout.preview, { importSceneFile: async () => null });
	write("assets/chair.gltf", JSON.stringify({ buffers: [{ uri: "chair.bin" }], images: [{ uri: "wood%20floor.png" }] }));
	write("assets/chair.bin");
	const load = (path: string) => call("instantiate_mesh_asset", { path });
	await expect(load("assets/chair.gltf")).rejects.toThrow("Failed to load mesh asset: assets/chair.gltf. It lacks wood floor.png,");
	// The pattern ends with the path, so nothing about missing files may follow when the file
	// names none.
	await expect(load("assets/chair.bin")).rejects.toThrow(/chair.bin$/);
});

test("particles come from a mesh, and nothing stays of those that can't be made", async () => {
	expect(await call("instantiate_particle_system", { name: "Fire", position: [1, 2, 3] })).toMatchObject({
		name: "Fire Emitter",
		position: [1, 2, 3],
	});
	expect(window.scene.particleSystems).toHaveLength(1);
	// Counted after the Fire emitter was made, so any mesh left over by the failing calls below
	// would show.
	const count = window.scene.meshes.length;
	write("assets/broken.npss", "{");
	await expect(call("instantiate_particle_system", { path: "assets/broken.npss" })).rejects.toThrow();
	await expect(call("create_sound", {})).rejects.toThrow("is required to create a sound");
	await expect(call("set_sound_properties", { nodeName: "Fire Emitter", volume: 1 })).rejects.toThrow("is not a SoundNode");
	expect(window.scene.meshes).toHaveLength(count);
});
