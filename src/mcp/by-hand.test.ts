/*
 * Checks that a tool leaves the same saved files as the editor function behind the user's own
 * click. Each entry of `cases` holds one way by hand and the tool calls that should equal it; both
 * run in a fresh `User` on a freshly filled project, and `readSaved` turns the project into
 * comparable text with names in place of ids. The two results must be equal, and must differ from
 * a scene in which nothing was done. Two more tests cover changes made while an animation plays,
 * and lights inside the clustered container.
 */
import { copyFileSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import {
	FileReading,
	type Mesh,
	type Node,
	NodeParticleSystemSet,
	PhysicsMotionType,
	PhysicsShapeType,
	type PlainRecord,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { editField, listShownFields } from "../../tests/support/fields.ts";
import { project, readFolder, scenePath, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { createSelectingEditor, type SelectingEditor } from "../../tests/support/selecting-editor.ts";
import { material } from "../assets/material.tsx";
import { model } from "../assets/model.tsx";
import "korvale-loaders";
import { addObject } from "../editor/commands/add.ts";
import { applyMaterialAssetToObject } from "../editor/edits/apply-material.ts";
import { applyParticleSetAsset } from "../editor/edits/apply-particle-set.ts";
import { applyTextureToObject } from "../editor/edits/apply-texture.tsx";
import { cloneObjects, createInstance } from "../editor/edits/clone.tsx";
import { renameObject } from "../editor/edits/rename.ts";
import { setNewParentForGraphSelectedNodes } from "../editor/edits/reparent.ts";
import { setClustered } from "../editor/edits/set-clustered.ts";
import { loadDroppedTexture } from "../editor/fields/texture/drop.ts";
import { DecalPainter } from "../editor/layout/inspector/decals/painter.ts";
import { findInspectors } from "../editor/layout/inspector/object-inspector.ts";
import type { Editor } from "../editor/main.tsx";
import { kinds } from "../kinds/index.ts";
import { loadImportedSceneFile } from "../loader/import.ts";
import { loadImportedMaterial } from "../project/load/material-asset.ts";
import { sourceAssetMetadataKey } from "../project/reload/followed-model.ts";
import { saveScene } from "../project/save/scene.ts";
import { digestText } from "../tools/digest.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { clearUndoRedo } from "../tools/undoredo.ts";
import { MCPEndpoints } from "./endpoints.ts";
import { materialTypesCatalog } from "./material-types.ts";

// Vitest lifts this above the imports, so that `window` already exists while the editor's modules
// are being evaluated. A plain assignment here would come after them.
vi.hoisted(() => Object.assign(globalThis, { window: new EventTarget() }));
// Nobody types in a field.
vi.mock("../tools/dom.ts", async (importOriginal) => ({ ...(await importOriginal<object>()), isDomTextInputFocused: () => false }));
// Vitest lifts these mocks as well: the imports above already get the replacements, wherever in
// the program they are loaded.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("../project/progress.tsx", () => import("../../tests/support/progress.ts"));

// Whatever a tool makes or changes is in the saved files what the user's own click makes of it.

startWithSceneFolder();
// The undo stack belongs to a module and outlives a test, so steps of an earlier scene would
// otherwise still be on it.
beforeEach(clearUndoRedo);
// `readFile` gives a Buffer, which may be a view into a larger block of memory. Copying it into a
// new Uint8Array makes `.buffer` exactly as long as the file.
FileReading.read = async (path) => new Uint8Array(await readFile(path)).buffer;

/**
 * The name of an endpoint and its arguments, as `User.call` takes them.
 */
type Call = [endpoint: string, data: PlainRecord];

/** A window with a project, and what its user does there. */
class User {
	/**
	 * Stands first because fields are initialised in order: the two below read from it.
	 */
	readonly window: SelectingEditor = createSelectingEditor();
	readonly editor = this.window.editor as Editor; // as far as edits and tools use it
	readonly scene = this.window.scene;

	/**
	 * The configuration is shared by the whole module, so the latest `User` sets the path for
	 * everyone. The layout gets only those members that the edits and tools in these tests reach
	 * for.
	 */
	constructor() {
		projectConfiguration.path = join(project(), "project.kvleditor");
		Object.assign(this.editor.state, { projectPath: projectConfiguration.path });
		const { preview } = this.editor.layout;
		// There is no assets browser to refresh, but edits may call it after they have written a
		// file.
		Object.assign(this.editor.layout, { assets: { refresh: async () => {}, refreshItems: async () => {}, setSelectedFile() {} } });
		Object.assign(preview, {
			// Importing really loads into this scene, since the models dropped in the last cases
			// arrive through it.
			importSceneFile: (path: string) => loadImportedSceneFile(this.scene, path, this.editor),
			switchToCamera: (camera: typeof this.scene.activeCamera) => {
				this.scene.activeCamera = camera;
			},
		});
	}

	/**
	 * The cast hides a null: a misspelt name fails only where the result is used.
	 */
	readonly find = <T extends Node = Mesh>(name: string): T => this.scene.getNodeByName(name) as T; // tests know their kinds

	/** A command of the menu "Add". */
	add(id: string, parent?: string) {
		// Searches the commands of all kinds by id. Without a parent it passes undefined on, not
		// the result of a failed look-up.
		const command = kinds.flatMap(({ add = [] }) => add).find((command) => command.id === id)!;
		addObject(this.editor, command, parent === undefined ? undefined : this.find(parent));
	}

	/** A field of the inspector. */
	set(object: object, title: string, label: string, value: unknown) {
		// The fields are collected anew at each call, so a field that appears only once another is
		// set can be used right after that one.
		const fields = findInspectors(object).flatMap(({ rows }) => listShownFields(rows, object, this.editor));
		const field = fields.find((field) => field.title === title && field.row.label === label);
		// Fails here with the list of fields that are there, which tells a renamed label from a
		// field that isn't shown. Otherwise `editField` would get undefined.
		expect(field, `${title}, ${label} among ${fields.map(({ title, row }) => `${title}, ${row.label}`).join("; ")}`).toBeDefined();
		editField(field!, value, this.editor);
	}

	/** In the middle of the viewport, with the tab "Decal" open and the key held. */
	async paint(path: string) {
		// A bare event target is enough for a canvas, as the painter only has to hear the events
		// sent below. `claimPointer` has to return a function that gives the pointer back.
		const canvas = new EventTarget();
		Object.assign(this.editor.layout.preview, { canvas, claimPointer: () => () => {} });
		const painter = new DecalPainter(this.editor);
		painter.material = await loadImportedMaterial(this.scene, path);
		const engine = this.scene.getEngine();
		// The camera "Eye" stands at [0, 50, -300] and looks at [0, 50, 0], so the middle of the
		// picture lies on the line x = 0, y = 50. The tool's position in the case "a decal", [0,
		// 50, -50], is on that same line.
		Object.assign(this.scene, { pointerX: engine.getRenderWidth() / 2, pointerY: engine.getRenderHeight() / 2 });
		// The order is that of a real click: the pointer arrives, presses and lets go, at one and
		// the same place.
		for (const type of ["pointermove", "pointerdown", "pointerup"]) {
			canvas.dispatchEvent(Object.assign(new Event(type), { clientX: 0, clientY: 0, button: 0, ctrlKey: true, metaKey: false }));
		}
		// Ends the painting before the scene is saved, so that what belongs to the painter alone
		// is not compared.
		painter.end();
	}

	/**
	 * Runs the calls strictly one after another, because later ones name objects that earlier ones
	 * made. The answers have the order of the calls, and the first error ends the rest.
	 */
	async call(...calls: Call[]): Promise<PlainRecord[]> {
		const answers = [];
		for (const [endpoint, data] of calls) {
			answers.push((await MCPEndpoints[endpoint]!(this.scene, data, { editor: this.editor })) as PlainRecord);
		}
		return answers;
	}
}

/** A project with the user's files and an empty scene. */
function fillProject() {
	// Paths are relative to the project.
	const write = (name: string, content: string) => writeFileSync(join(project(), name), content);
	// Without `force` this throws when there is no such folder, so "assets" has to exist before
	// the first call.
	rmSync(join(project(), "assets"), { recursive: true });
	// Also brings back "assets" itself, which the files written below need.
	mkdirSync(scenePath(), { recursive: true });
	// A set with default contents, serialised the way a ".npss" file holds it.
	const flames = new NodeParticleSystemSet("Flames");
	flames.setToDefault();
	write("assets/fire.npss", JSON.stringify(flames.serialize()));
	write("assets/sky.env", "");
	write("assets/wood.png", "");
	// "house.obj" comes with its ".mtl" beside it, as a model looks for its materials in its own
	// folder.
	for (const name of ["lamps.gltf", "house.obj", "house.mtl"]) {
		copyFileSync(join(import.meta.dirname, "../../packages/korvale-loaders/src/fixtures", name), join(project(), "assets", name));
	}
}

/** A scene to work in: the same objects for both. */
async function begin(): Promise<User> {
	// Uses the tools even for the side done by hand. Both sides start alike that way, and a
	// difference can only come from the steps of the case itself.
	const user = new User();
	await user.call(
		["create_primitive_mesh", { type: "ground", name: "Floor" }],
		["create_primitive_mesh", { type: "box", name: "Crate", parentName: "Floor", position: [0, 50, 0] }],
		["create_light", { type: "spot", name: "Spot" }],
		["create_light", { type: "directional", name: "Sun" }],
		["create_light", { type: "point", name: "Bulb" }],
		["create_camera", { type: "free", name: "Eye", position: [0, 50, -300], target: [0, 50, 0] }],
		["set_active_camera", { nodeName: "Eye" }],
		["create_material", { type: "pbr", name: "Paint" }],
	);
	// The cases name this material by a fixed `materialId`, so the id it was created with is
	// replaced. It isn't shaped like a generated id and therefore stays readable in the saved
	// files.
	user.scene.getMaterialByName("Paint")!.id = "paint";
	return user;
}

/** Lists whose order means nothing. */
const sortedById = ["renderList", "rendering", "lights"];

/** All files of the project. In place of ids and numbers, which are new each time, stand the names of what has them. */
async function readSaved({ editor }: User): Promise<Record<string, string[]>> {
	// Saves first, since what is compared are files and not the scene in memory.
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	// Files that hold JSON are parsed, so that ids can be found by their keys. Of all others a
	// digest is enough to see whether they differ.
	const files = Object.entries(await readFolder(project())).map(([path, text]) => ({
		path,
		content: /\.(json|material|npss|gltf)$/.test(path) ? JSON.parse(text) : digestText(text),
	}));
	// Maps each id and unique id to a name in angle brackets: for a Crate with the unique id 17,
	// both lead to "<Crate>". If two objects share an id, the one found last gives the name.
	const names = new Map<unknown, string>();
	const findNames = (value: unknown) => {
		if (typeof value === "object" && value !== null) {
			const { id, uniqueId, name } = value as PlainRecord;
			names.set(id, `<${name}>`).set(uniqueId, `<${name}>`);
			Object.values(value).forEach(findNames);
		}
	};
	// All files are searched before anything is replaced, because one file may refer to an object
	// that is described in another.
	files.forEach(findNames);
	// Finds generated ids anywhere in a text, also within a longer one such as a path. An id that
	// no file explains becomes "<somebody>", so it still counts that there is a reference.
	const replaceText = (text: string) => text.replace(/[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}/g, (id) => names.get(id) ?? "<somebody>");
	// Builds a copy and leaves the parsed content as it is. `key` is the name under which the
	// value stands; items of a list inherit it, so the numbers in a list of ids are recognised,
	// too.
	const replace = (value: unknown, key = ""): unknown => {
		if (typeof value === "object" && value !== null) {
			if (Array.isArray(value)) {
				const list = value.map((item) => replace(item, key));
				// Sorts after the ids have been replaced. Sorted before, the order would depend on
				// ids that are new each time.
				return sortedById.includes(key) ? list.sort((a, b) => (JSON.stringify(a) < JSON.stringify(b) ? -1 : 1)) : list;
			}
			// Leaves out what links an object to its file, and metadata that is null, empty or
			// made of nothing but such links. Otherwise a tool's object with a link alone would
			// differ from one by hand without metadata. Metadata with other entries stays, without
			// its links.
			return Object.fromEntries(Object.entries(value).flatMap(([key, inner]) => (isLink(key, inner) ? [] : [[key, replace(inner, key)]])));
		}
		// Texts lose the ids within them. Numbers count as ids only under a key that ends in "id"
		// or "ids", so a position or an intensity is kept. Zero and null stay, as they refer to
		// nobody.
		return typeof value === "string" ? replaceText(value) : /ids?$/i.test(key) && value ? (names.get(value) ?? "<somebody>") : value;
	};
	/** Only what a tool has placed follows its file. */
	const isLink = (key: string, value: unknown): boolean =>
		key.startsWith(sourceAssetMetadataKey) || (key === "metadata" && Object.keys(value ?? {}).every((key) => isLink(key, null)));
	// Holds a list for each path, because two files can get the same path once their ids and
	// numbers are replaced.
	const saved: Record<string, unknown[]> = {};
	for (const { path, content } of files) {
		// "<Crate>_12.json" and "<Crate>_15.json" both become "<Crate>.json". The contents are
		// then sorted, so that it doesn't matter which was read first.
		(saved[replaceText(path).replace(/_\d+(?=\.json$)/, "")] ??= []).push(replace(content));
	}
	// They come in the order of their ids.
	return Object.fromEntries(
		Object.entries(saved).map(([path, list]) => [path, list.map((content) => JSON.stringify(content, null, 1)).sort()]),
	);
}

/** Each object of the menu "Add" that a tool makes, too. */
const added = kinds
	.flatMap(({ add = [] }) => add)
	.flatMap(({ id }): { id: string; call: Call }[] => {
		// The first word of the id is dropped, the last one chooses the tool and the rest, joined,
		// is the type. "add-particle-system" ends in "system", which has no tool here, so it is
		// left out. `pop` has to run before `join`, or the type would contain the last word.
		const [, ...words] = id.split("-");
		const tool = { mesh: "create_primitive_mesh", light: "create_light", camera: "create_camera" }[words.pop()!];
		return tool ? [{ id, call: [tool, { type: words.join("") }] }] : [];
	});

/**
 * The tool's name for each effect, and the title under which the inspector shows it. One table
 * feeds both sides, so they switch on the same effects in the same order.
 */
const effects = {
	default: "Rendering Pipeline",
	ssao: "SSAO2",
	ssr: "Reflections",
	motionBlur: "Motion Blur",
	vls: "Volumetric Light Scattering",
	taa: "Temporal Anti-aliasing (TAA)",
};

/**
 * The one member that these tests need of an entry under "Add", "Material".
 */
type Creation = { make(editor: Editor, folder: string): unknown };

/** What the assets browser offers under "Add", "Material". */
function listNewMaterials(): Creation[] {
	// Depends on the order in `material.create`: the first entry holds the editor's own materials,
	// the third a submenu whose first item has the library's. The cast gives up type checks, so a
	// changed menu shows only when the test runs.
	const [own, , library] = material.create as never as [Creation[], unknown, [{ entries: Creation[] }]];
	return [...own, ...library[0].entries];
}

/**
 * First the title of the test, then the way by hand, then any number of calls that together should
 * do the same. Both ways start from the scene of `begin`, so they may rely on its names.
 */
const cases: [what: string, byHand: (user: User) => unknown, ...byTool: Call[]][] = [
	["new meshes, lights and cameras", (user) => added.map(({ id }) => user.add(id)), ...added.map(({ call }) => call)],
	[
		"new materials",
		async ({ editor }) => {
			// One at a time, as each writes into the same folder. The other side goes through
			// `materialTypesCatalog`, so this also compares the menu with the catalogue.
			for (const { make } of listNewMaterials()) {
				await make(editor, join(project(), "assets"));
			}
		},
		...materialTypesCatalog.map(({ type }): Call => ["create_material", { type }]),
	],
	[
		"a texture on a material",
		(user) => {
			// The Crate wears the material on both sides, so that the texture is saved with
			// something that uses it.
			const paint = user.scene.getMaterialByName("Paint")!;
			user.find("Crate").material = paint;
			const texture = loadDroppedTexture(join(project(), "assets/wood.png"), user.scene, {});
			user.set(paint, "Material Textures", "Albedo Texture", texture);
		},
		["set_mesh_material", { nodeName: "Crate", materialId: "paint" }],
		["assign_texture_to_material", { materialId: "paint", texturePath: "assets/wood.png", channel: "albedoTexture" }],
	],
	[
		"effects of a camera",
		(user) => Object.values(effects).map((title) => user.set(user.scene, title, "Enabled", true)),
		...Object.keys(effects).map((type): Call => ["set_camera_post_process", { nodeName: "Eye", type }]),
	],
	["a particle system", (user) => user.add("add-particle-system", "Crate"), ["instantiate_particle_system", { emitterNodeName: "Crate" }]],
	[
		"particles of a file",
		({ editor, find }) => applyParticleSetAsset(editor, find("Crate"), join(project(), "assets/fire.npss")),
		["instantiate_particle_system", { emitterNodeName: "Crate", path: "assets/fire.npss" }],
	],
	[
		"a decal",
		(user) => user.paint(join(project(), "assets/Paint.material")),
		["create_decal", { targetNodeName: "Crate", materialAssetPath: "assets/Paint.material", position: [0, 50, -50] }],
	],
	[
		"a worn material",
		({ editor, find }) => applyMaterialAssetToObject(editor, find("Crate"), join(project(), "assets/Paint.material")),
		["set_mesh_material", { nodeName: "Crate", materialId: "paint" }],
	],
	["an instance", ({ editor, find }) => createInstance(editor, find("Crate")), ["create_instance", { sourceNodeName: "Crate" }]],
	[
		"a clone",
		({ editor, find }) => cloneObjects(editor, [find("Crate")], { shareGeometry: true, shareSkeleton: true, cloneThinInstances: true }),
		["clone_mesh", { sourceNodeName: "Crate" }],
	],
	[
		"a clone with geometry of its own",
		({ editor, find }) => cloneObjects(editor, [find("Crate")], { shareSkeleton: true, cloneThinInstances: true }),
		["clone_mesh", { sourceNodeName: "Crate", cloneGeometry: true }],
	],
	["a body", (user) => user.set(user.find("Crate"), "Physics", "Enabled", true), ["set_mesh_physics", { nodeName: "Crate" }]],
	...(["box", "sphere", "capsule", "cylinder", "mesh"] as const).map((shapeType, index): (typeof cases)[number] => {
		// Goes through the motion types in turn: box is static, sphere dynamic, capsule animated,
		// cylinder static again and mesh dynamic. Five cases thus cover each shape and each motion
		// type without all fifteen pairs.
		const motionType = (["static", "dynamic", "animated"] as const)[index % 3]!;
		return [
			`a body with the shape "${shapeType}", ${motionType}`,
			(user) => {
				const crate = user.find("Crate");
				// Comes first: the other values belong to a body, which the Crate doesn't have
				// until then.
				user.set(crate, "Physics", "Enabled", true);
				// The cast only satisfies the compiler. At run time the key is the shape's own
				// name in capitals, such as "CAPSULE".
				user.set(crate, "Physics", "Shape Type", PhysicsShapeType[shapeType.toUpperCase() as "BOX"]);
				user.set(crate, "Physics", "Mass", 5);
				user.set(crate, "Physics", "Motion Type", PhysicsMotionType[motionType.toUpperCase() as "STATIC"]);
				user.set(crate, "Physics", "Friction", 0.8);
				user.set(crate, "Physics", "Restitution", 0.3);
			},
			["set_mesh_physics", { nodeName: "Crate", shapeType, motionType, mass: 5, friction: 0.8, restitution: 0.3 }],
		];
	}),
	...["Spot", "Bulb", "Sun"].map((nodeName): (typeof cases)[number] => [
		`shadows of "${nodeName}"`,
		(user) => user.set(user.find(nodeName), "Shadows", "Generator Type", "classic"),
		["set_light_shadows", { nodeName, enabled: true }],
	]),
	[
		"shadows in cascades",
		(user) => {
			// The kind of generator comes first, since size and darkness are values of the
			// generator that it makes.
			user.set(user.find("Sun"), "Shadows", "Generator Type", "cascaded");
			user.set(user.find("Sun"), "Shadows", "Generator Size", 2048);
			user.set(user.find("Sun"), "Shadows", "Darkness", 0.4);
		},
		["set_light_shadows", { nodeName: "Sun", enabled: true, generatorType: "cascaded", mapSize: 2048, darkness: 0.4 }],
	],
	[
		"a lamp among many",
		({ editor, find }) => setClustered(editor, find("Bulb"), true),
		["add_light_to_clustered_container", { nodeName: "Bulb" }],
	],
	[
		"surroundings",
		({ editor, scene }) =>
			applyTextureToObject(editor, scene, loadDroppedTexture(join(project(), "assets/sky.env"), scene, { acceptCubeTexture: true })!),
		["set_environment_texture", { texturePath: "assets/sky.env" }],
	],
	[
		"fog",
		(user) => {
			user.set(user.scene, "Fog", "Enabled", true);
			user.set(user.scene, "Fog", "Mode", 3);
			user.set(user.scene, "Fog", "End", 500);
		},
		["set_scene_settings", { properties: { fogEnabled: true, fogMode: 3, fogEnd: 500 } }],
	],
	[
		"a place, a name and a look",
		(user) => {
			// Keeps the object itself, because the name "Crate" finds nothing once it is renamed.
			// For the same reason `rename_node` is the last of the calls.
			const crate = user.find("Crate");
			user.set(crate, "Transforms", "Position", new Vector3(1, 2, 3));
			user.set(crate, "Transforms", "Scaling", new Vector3(2, 2, 2));
			user.set(crate, "Common", "Visible", false);
			renameObject(crate, "Chest");
		},
		["set_node_transform", { nodeName: "Crate", position: [1, 2, 3], scaling: [2, 2, 2] }],
		["set_mesh_visibility", { nodeName: "Crate", isVisible: false }],
		["rename_node", { nodeName: "Crate", newName: "Chest" }],
	],
	[
		"another parent",
		({ editor, scene, find, window }) => {
			// The edit moves whatever is selected in the graph, so the Crate has to be selected
			// first. It goes from "Floor" to the scene, which the tool does when no parent is
			// named.
			window.select(find("Crate"));
			setNewParentForGraphSelectedNodes(editor, scene, true);
		},
		["set_node_parent", { nodeName: "Crate" }],
	],
	...["lamps.gltf", "house.obj"].map((name): (typeof cases)[number] => [
		name,
		({ editor }) => model.drop!(editor, join(project(), "assets", name), {} as never),
		["instantiate_mesh_asset", { path: `assets/${name}` }],
	]),
];

/**
 * What is saved of the scene from `begin` alone. The first case fills it and the others reuse it,
 * which works because names have replaced all that is new each time.
 */
let untouched: unknown;

// By hand first, then by tool, each with a project and a window of its own so that nothing carries
// over from one to the other.
test.each(cases)("%s", async (_, byHand, ...byTool) => {
	const saved = [];
	for (const act of [byHand, (user: User) => user.call(...byTool)]) {
		fillProject();
		const user = await begin();
		// `??=` saves and reads only while there is no value yet. It has to come before `act`.
		untouched ??= await readSaved(user);
		await act(user);
		saved.push(await readSaved(user));
	}
	// The way by hand is the expected one, so a failure shows what the tool did differently.
	expect(saved[1]).toEqual(saved[0]);
	// Without this, a case in which neither side does anything would pass, as two untouched scenes
	// are equal.
	expect(saved[0]).not.toEqual(untouched);
});

// While a group plays, the scene holds passing values. A copy should get the place at rest, and a
// change by a tool should outlast the stop.
test("what a tool changes while an animation moves it stays", async () => {
	fillProject();
	const user = await begin();
	const keys = [0, 60].map((frame) => ({ frame, value: frame }));
	const crate = user.find("Crate");
	await user.call(
		["create_animation", { nodeName: "Crate", name: "Slide", targetProperty: "position.x", keys }],
		["play_animation_group", { name: "Slide" }],
	);
	// No frame is rendered here, so the test moves the Crate itself. 37 is a value between the
	// keys 0 and 60 that is neither the place at rest nor the one set later.
	crate.position.x = 37; // as the group does
	const [{ instances }] = (await user.call(["create_instance", { sourceNodeName: "Crate" }])) as [PlainRecord];
	// The new place is set while the group still plays. Stopping puts objects back, and that must
	// not bring back the old [0, 50, 0].
	await user.call(["set_node_transform", { nodeName: "Crate", position: [5, 6, 7] }], ["stop_animation_group", {}]);
	// The instance has x = 0 and not 37; the Crate keeps [5, 6, 7].
	expect([instances[0].position, crate.position.asArray()]).toEqual([
		[0, 50, 0],
		[5, 6, 7],
	]);
});

test("lights that no look-up has are told by their container", async () => {
	// Needs no files, so it starts from an empty scene without `fillProject` or `begin`.
	const answers = await new User().call(
		["create_light", { type: "point", name: "Lamp" }],
		["add_light_to_clustered_container", { nodeName: "Lamp" }],
		["get_node", { nodeName: "Clustered Light Container" }],
	);
	// The id from the first answer has to turn up in the container's own, which is how an agent
	// can still find a light that has gone into it.
	expect(answers.at(-1)).toMatchObject({ lights: [{ id: answers[0]!["id"], name: "Lamp" }] });
});
