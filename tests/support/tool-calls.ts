/*
 * A table of tool calls with the answers expected of them, and the builders that put these answers
 * together. The calls tell one story about one scene and depend on their order: a box is made as
 * "Crate", turned, hung under the floor and renamed to "Chest", then gets physics, a material, a
 * decal, an animation and a script, and is deleted at the end. Answers repeat what earlier calls
 * left behind, so moving or dropping a row changes what later rows have to expect. Ids differ from
 * run to run and match as any string.
 */
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { PlainRecord } from "korvale";
import { expect } from "vitest";
import { editorReference } from "../../src/mcp/editor-reference.ts";
import { materialTypesCatalog } from "../../src/mcp/material-types.ts";

/** Models that agents import. */
export const models = fileURLToPath(new URL("../../packages/korvale-loaders/src/fixtures", import.meta.url));

/**
 * The row of read_script expects exactly this text from src/turn.ts, down to the white space. The
 * label "Speed" of the decorator is the key by which set_script_exported_value finds the property,
 * while its answer also names the field, "speed".
 */
export const turn = `import { visibleAsNumber } from "korvale-editor-tools";
export default class Turn {
	@visibleAsNumber("Speed") speed = 1;
	constructor(private readonly mesh) {}
	onStart() { console.log("hello", this.speed); }
	onUpdate() { this.mesh.rotation.y += this.speed * 0.001; }
}`;

/** Of any object. */
export const id = expect.any(String);
/**
 * The transform of something that was never moved. Answers about sounds use it as it is; those
 * about lights and cameras list other members, so node() leaves it out.
 */
const place = { position: [0, 0, 0], rotation: [0, 0, 0], scaling: [1, 1, 1] };
/**
 * What the answers about nodes of any class have in common. The members in more come last and win:
 * a node with a parent passes parentId: id, which checks that there is a parent, but not which
 * one.
 */
const node = (name: string, className: string, more: PlainRecord = {}) => ({
	id,
	name,
	className,
	isEnabled: true,
	parentId: null,
	...more,
});
/**
 * Starts from a visible mesh at the origin, without parent or material, and lets more replace
 * single members. With only a position of [0, 50, 300], the rotation stays [0, 0, 0] and the
 * scaling [1, 1, 1].
 */
const mesh = (name: string, more: PlainRecord = {}) => node(name, "Mesh", { ...place, isVisible: true, materialId: null, ...more });
/**
 * The box as it is from set_node_parent on: under a parent, 50 above the ground and turned by 1
 * radian around y. The row of set_node_parent itself still puts the old name over it, and the
 * instance and the clone replace what differs in them. Once set_mesh_material has run, rows have
 * to pass materialId: id. A visibility of 0.5 doesn't show in this answer, as isVisible stays
 * true.
 */
const crate = (more: PlainRecord = {}) => mesh("Chest", { parentId: id, position: [0, 50, 300], rotation: [0, 1, 0], ...more });
/**
 * Five calls answer with just this. Neither shadows nor the clustered container show in it: even
 * inside the container, the light's parentId is expected to be null.
 */
const spotlight = node("Spotlight", "SpotLight", { position: [0, 300, 0], direction: [0, -1, 0] });
/**
 * The call that turns the effect on passes no configuration, so these are the values that it gets
 * by itself. get_camera_post_processes has to give the same ones back, with null for the other
 * effects.
 */
const blur = { samples: 1, isObjectBased: true, motionStrength: 1, motionBlurSamples: 32 };
/**
 * Compared with objectContaining, so an answer may hold more than this. The row has to come before
 * set_scene_settings, which changes fogMode from 3 to 0 and fogColor to red.
 */
const settings = {
	clearColor: [0.1, 0.2, 0.3, 1],
	ambientColor: [0, 0, 0],
	environmentTexture: null,
	environmentIntensity: 1,
	iblIntensity: 1,
	fogEnabled: false,
	fogMode: 3,
	fogColor: [0.2, 0.2, 0.3],
	fogStart: 0,
	fogEnd: 1000,
	fogDensity: 0.1,
	activeCamera: "Eye",
};
/**
 * The decal lies on the top of the box: its centre is at a height of 50 and it is 100 high, hence
 * the 100 in the position and a normal that points up. This place shows only under decal, while
 * the mesh itself stays at the origin. The size of [20, 20] in the call becomes sizeX and sizeY;
 * sizeZ isn't in the call. update_decal changes nothing but the angle, from 0 to 1.
 */
const stain = (angle: number) => ({
	...mesh("Stain", { parentId: id, materialId: id }),
	decal: { angle, sizeX: 20, sizeY: 20, sizeZ: 100, meshId: id, position: [0, 100, 300], normal: [0, 1, 0] },
});
/**
 * The part that all three boxes of get_mesh_bounding_info share. The local and the world one also
 * have a center, which that row adds.
 */
const box = (min: number[], max: number[], size: number[]) => ({ min, max, size });
/**
 * The box of 100 around [0, 50, 300] after its turn by 1 radian. Along x and z it reaches 50 ·
 * (cos 1 + sin 1) ≈ 69.09 from its centre, so z runs from 230.91 to 369.09 and both sizes are
 * 138.18. The turn is around y, so the height stays 0 to 100 and can be compared exactly; the rest
 * is compared to two decimals.
 */
const turned = box(
	[expect.closeTo(-69.09), 0, expect.closeTo(230.91)],
	[expect.closeTo(69.09), 100, expect.closeTo(369.09)],
	[...[expect.closeTo(138.18), 100, expect.closeTo(138.18)]],
);
/**
 * The call sends the text "3", and the answer has to hold the number 3 instead of the 1 that the
 * script starts with. list_attached_scripts expects the same list, so it has to run before
 * detach_script.
 */
const speed = [{ key: "speed", type: "number", label: "Speed", value: 3 }];
/**
 * The later frame comes first, so the range from 0 to 60 in the answer has to come from the
 * smallest and the largest frame, and not from the first and the last key.
 */
export const keys = [
	{ frame: 60, value: 1 },
	{ frame: 0, value: 0 },
];

/** A good call of each tool that the other tests don't look at closely, and all that it answers. */
export const calls: [name: string, data: PlainRecord, answer: unknown][] = [
	["create_primitive_mesh", { type: "box", name: "Crate", position: [0, 50, 300] }, mesh("Crate", { position: [0, 50, 300] })],
	["get_scene_hierarchy", { rootNodeName: "Crate" }, [{ id, name: "Crate", type: "Mesh", children: [] }]],
	["list_scenes", {}, { scenes: [{ name: "main", path: "assets/main.scene", isActive: true }] }],
	["get_active_scene", {}, { name: "main", path: "assets/main.scene", meshCount: 3, lightCount: 3, materialCount: 1 }],
	["get_scene_settings", {}, expect.objectContaining(settings)],
	["set_scene_settings", { properties: { fogColor: [1, 0, 0], fogMode: 0 } }, expect.objectContaining({ fogColor: [1, 0, 0], fogMode: 0 })],
	[
		"get_node",
		{ nodeName: "Crate" },
		{
			...mesh("Crate", { position: [0, 50, 300] }),
			metadata: { type: "Box", width: 100, depth: 100, height: 100, sideOrientation: 0 },
			physics: null,
		},
	],
	["set_node_transform", { nodeName: "Crate", rotation: [0, 1, 0] }, mesh("Crate", { position: [0, 50, 300], rotation: [0, 1, 0] })],
	[
		"set_node_properties",
		{ nodeName: "Crate", properties: { "metadata.price": 5, isEnabled: true } },
		mesh("Crate", { position: [0, 50, 300], rotation: [0, 1, 0] }),
	],
	["set_node_parent", { nodeName: "Crate", parentName: "Floor" }, { ...crate(), name: "Crate" }],
	["rename_node", { nodeName: "Crate", newName: "Chest" }, crate()],
	["select_node", { nodeName: "Chest" }, { selected: true }],
	["get_selected_nodes", {}, { count: 1, nodes: [crate()] }],
	["create_light", { type: "spot", name: "Spotlight", position: [0, 300, 0], direction: [0, -1, 0] }, spotlight],
	["set_light_shadows", { nodeName: "Spotlight", enabled: true }, spotlight],
	["remove_light_shadows", { nodeName: "Spotlight" }, spotlight],
	["create_clustered_light_container", {}, node("Clustered Light Container", "ClusteredLightContainer")],
	["add_light_to_clustered_container", { nodeName: "Spotlight" }, spotlight],
	["remove_light_from_clustered_container", { nodeName: "Spotlight" }, spotlight],
	[
		"create_camera",
		{ type: "universal", name: "Second", position: [0, 100, -300], target: [0, 0, 0] },
		node("Second", "UniversalCamera", { position: [0, 100, -300], rotation: [expect.closeTo(0.32), 0, 0] }),
	],
	[
		"set_camera_post_process",
		{ nodeName: "Second", type: "motionBlur" },
		{ camera: "Second", type: "motionBlur", enabled: true, config: blur },
	],
	[
		"get_camera_post_processes",
		{ nodeName: "Second" },
		{
			...{ camera: "Second", cameraId: id, isActive: true },
			postProcesses: { default: null, ssao: null, ssr: null, motionBlur: blur, vls: null, taa: null },
		},
	],
	["set_active_camera", { nodeName: "Eye" }, { activeCamera: "Eye" }],
	[
		"create_instance",
		{ sourceNodeName: "Chest", name: "Copy", transforms: [{ position: [200, 0, 0] }] },
		{ instances: [{ ...crate({ position: [200, 0, 0] }), name: "Copy", className: "InstancedMesh" }] },
	],
	["clone_mesh", { sourceNodeName: "Chest" }, { ...crate(), name: "Chest (Clone)" }],
	["set_mesh_visibility", { nodeName: "Chest", visibility: 0.5 }, crate()],
	[
		"set_mesh_physics",
		{ nodeName: "Chest", shapeType: "box", mass: 2 },
		{ ...crate(), physics: { shapeType: "box", motionType: "dynamic", mass: 2, friction: 0.5, restitution: 0 } },
	],
	[
		"get_mesh_bounding_info",
		{ nodeName: "Chest" },
		{
			local: { ...box([-50, -50, -50], [50, 50, 50], [100, 100, 100]), center: [0, 0, 0] },
			world: { ...turned, center: [0, 50, 300] },
			hierarchyWorld: turned,
		},
	],
	["list_material_types", {}, { types: materialTypesCatalog }],
	["create_material", { type: "standard", name: "Blue" }, { id, name: "Blue", path: "assets/Blue.material" }],
	[
		"list_materials",
		{},
		{
			materials: [
				{ id, name: "Red", className: "PBRMaterial" },
				{ id, name: "Blue", className: "StandardMaterial" },
			],
		},
	],
	["set_material_properties", { properties: { diffuseColor: [0, 0, 1] } }, { id, name: "Blue", className: "StandardMaterial" }],
	[
		"assign_texture_to_material",
		{ texturePath: "assets/wood.png", channel: "diffuseTexture" },
		{ id, name: "Blue", className: "StandardMaterial", channel: "diffuseTexture", texture: "wood.png" },
	],
	["set_mesh_material", { nodeName: "Chest" }, crate({ materialId: id })],
	[
		"create_decal",
		{ targetNodeName: "Chest", materialName: "Red", position: [0, 100, 300], normal: [0, 1, 0], size: [20, 20], name: "Stain" },
		stain(0),
	],
	["update_decal", { nodeName: "Stain", angle: 1 }, stain(1)],
	[
		"import_asset",
		{ sourcePath: join(models, "lamps.gltf"), folder: "models" },
		{
			path: "assets/models/lamps.gltf",
			absolutePath: expect.stringMatching(/^\/.*\/assets\/models\/lamps.gltf$/),
			resources: [],
			reloaded: 0,
		},
	],
	[
		"list_assets",
		{ type: "mesh" },
		{ assets: [{ name: "lamps.gltf", path: "assets/models/lamps.gltf", type: "mesh", hasPreview: false }] },
	],
	["get_asset_preview", { path: "assets/wood.png" }, expect.any(Buffer)],
	[
		"instantiate_mesh_asset",
		{ path: "assets/models/lamps.gltf", name: "Lamps", position: [0, 10, 0] },
		{
			rootNodeId: id,
			createdNodes: [
				mesh("Lamps", { position: [0, 10, 0], scaling: [100, 100, 100] }),
				...["floor", "lamp", "spot", "sun", "lamp", "spot", "sun"].map((name) => expect.objectContaining({ name, parentId: id })),
			],
		},
	],
	["reload_asset", { path: "assets/models/lamps.gltf" }, { path: "assets/models/lamps.gltf", type: "mesh", reloaded: 1 }],
	["list_particle_assets", {}, { assets: [{ name: "fire", path: "assets/fire.npss" }] }],
	[
		"instantiate_particle_system",
		{ path: "assets/fire.npss", name: "Fire" },
		{ ...mesh("Fire", { parentId: id, scaling: [100, 100, 100] }), className: "NodeParticleSystemSetMesh" },
	],
	["list_sound_assets", {}, { assets: ["wind.mp3", "wind.ogg"].map((name) => ({ name, path: `assets/sounds/${name}` })) }],
	["create_sound", { path: "assets/sounds/wind.ogg", name: "Wind", volume: 0.5 }, node("Wind", "SoundNode", place)],
	["set_sound_properties", { nodeName: "Wind", spatial: false }, node("Wind", "SoundNode", place)],
	[
		"create_animation",
		{ nodeName: "Chest", name: "Open", targetProperty: "rotation.y", keys },
		{ name: "Open", from: 0, to: 60, targetedAnimationCount: 1 },
	],
	["play_animation_group", { name: "Open" }, { playing: true, name: "Open" }],
	["list_animation_groups", {}, { groups: [{ name: "Open", from: 0, to: 60, isPlaying: true, targetedAnimationCount: 1 }] }],
	["stop_animation_group", { name: "Open" }, { stopped: true }],
	["delete_animation_group", { name: "Open" }, { deleted: true }],
	["list_scripts", {}, { scripts: expect.arrayContaining([{ name: "turn.ts", path: "src/turn.ts" }]) }],
	["read_script", { path: "src/turn.ts" }, { content: turn }],
	[
		"attach_script",
		{ nodeName: "Chest", path: "src/turn.ts" },
		{ ...crate({ materialId: id }), script: expect.objectContaining({ enabled: true }) },
	],
	[
		"set_script_exported_value",
		{ nodeName: "Chest", path: "src/turn.ts", key: "Speed", value: "3" },
		{ ...crate({ materialId: id }), script: { path: "src/turn.ts", properties: speed } },
	],
	["list_attached_scripts", { nodeName: "Chest" }, { scripts: [{ path: "src/turn.ts", enabled: true, properties: speed }] }],
	["detach_script", { nodeName: "Chest", path: "src/turn.ts" }, crate({ materialId: id })],
	["get_editor_api", {}, { reference: editorReference }],
	["write_agent_script", { name: "count", content: "export const main = () => 1;" }, { path: "agentdata/count.js" }],
	["list_agent_scripts", {}, { scripts: [{ name: "count.js", path: "agentdata/count.js" }] }],
	["run_agent_script", { name: "count" }, { ran: true, script: "agentdata/count.js", result: 1 }],
	[
		"get_console_logs",
		{ limit: 1 },
		{ entries: [{ level: id, time: expect.any(Number), id: expect.any(Number), message: id }], nextId: expect.any(Number) },
	],
	["focus_node", { nodeName: "Chest" }, { ok: true }],
	[
		"execute_batch",
		{ actions: [{ endpoint: "toString" }] },
		{ results: [{ endpoint: "toString", ok: false, error: "Unknown endpoint: toString" }] },
	],
	[
		"delete_node",
		{ nodeName: "Chest" },
		{ deleted: true, message: "An instance of what you removed went with it. Undo brings all of it back." },
	],
];
