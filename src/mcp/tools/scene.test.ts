import { Animation, AnimationGroup, Mesh, type Node, type PlainRecord, Quaternion, TransformNode } from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import type { Editor } from "../../editor/main.tsx";
import { setActivity } from "../../tools/activity.ts";
import { clearUndoRedo, hasUnsavedEdits, redo, registerSimpleUndoRedo, undo } from "../../tools/undoredo.ts";
import { createBatchHandler } from "../batch.ts";
import { withNamesakes } from "../objects.ts";
import { meshesHandlers } from "./meshes.ts";
import { sceneHandlers } from "./scene.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const handlers = { ...sceneHandlers, ...meshesHandlers };
let window: SelectingEditor;

beforeEach(() => {
	clearUndoRedo();
	window = createSelectingEditor();
});

const call = (name: keyof typeof handlers, data: PlainRecord = {}) =>
	handlers[name](window.scene, data, { editor: window.editor as Editor }) as PlainRecord;

test("a removed mesh tells how many of its instances went with it", () => {
	call("create_primitive_mesh", { type: "box", name: "Tree" });
	call("create_instance", { sourceNodeName: "Tree", name: "Oak", count: 3 });
	const nest = new TransformNode("Nest", window.scene);
	nest.parent = window.scene.getMeshByName("Oak 1");
	expect(call("delete_node", { nodeName: "Oak 0" })).toEqual({ deleted: true });
	expect(call("delete_node", { nodeName: "Tree" })).toEqual({
		deleted: true,
		message: "2 instances of what you removed went with it, with an object below. Undo brings all of it back.",
	});
	expect(window.scene.meshes).toEqual([]);
	undo();
	expect(window.scene.meshes).toHaveLength(3);

	new Mesh("House", window.scene);
	call("create_primitive_mesh", { type: "box", name: "Wall", parentName: "House" });
	call("create_instance", { sourceNodeName: "House" });
	expect(call("delete_node", { nodeName: "House" })["message"]).toMatch(/^An instance of/);
});

test("one undo brings back all that a batch has deleted, and the user's edits before stay in the history", async () => {
	const hut = new TransformNode("Hut", window.scene);
	registerSimpleUndoRedo({ object: hut, property: "name", oldValue: "Hut", newValue: "Hall", executeRedo: true });
	Object.assign(window.editor.layout, { assets: { refresh() {} } });
	const trees = Array.from({ length: 300 }, (_, index) => new TransformNode(`Tree ${index}`, window.scene));
	const actions = trees.map(({ id }) => ({ endpoint: "delete_node", data: { nodeId: id } }));
	await createBatchHandler(sceneHandlers)(window.scene, { actions }, { editor: window.editor as Editor });
	expect(window.scene.transformNodes).toEqual([hut]);
	undo();
	expect(window.scene.transformNodes).toEqual([hut, ...trees]);
	redo();
	expect(window.scene.transformNodes).toEqual([hut]);
	undo();
	undo();
	expect(hut.name).toBe("Hut");
});

test("a removed node tells which animations went with it", () => {
	const [door, lamp] = ["Door", "Lamp"].map((name) => new TransformNode(name, window.scene));
	for (const [name, targets] of Object.entries({ Open: [door], Blink: [lamp], Storm: [door, lamp] })) {
		const group = new AnimationGroup(name, window.scene);
		for (const target of targets) {
			group.addTargetedAnimation(new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT), target!);
		}
	}
	expect(call("delete_node", { nodeName: "Door" })).toEqual({ deleted: true, deletedAnimationGroups: ["Open"] });
});

test("a node has the body that it has now, whatever its file said", () => {
	call("create_primitive_mesh", { type: "box", name: "Crate" });
	window.scene.getMeshByName("Crate")!.metadata = { price: 5, physicsAggregate: { mass: 1 } };
	const { physics } = call("set_mesh_physics", { nodeName: "Crate", motionType: "animated", mass: 7 });
	expect(physics).toMatchObject({ motionType: "animated", mass: 7 });
	const { metadata, ...node } = call("get_node", { nodeName: "Crate" });
	expect([metadata, node["physics"]]).toEqual([{ price: 5 }, physics]);
});

test("settings of the scene lead into none of its lists", () => {
	window.scene.fogColor.r = 0;
	new TransformNode("group", window.scene);
	expect(() => call("set_scene_settings", { properties: { "fogColor.r": 1, "transformNodes.0.name": "x" } })).toThrow(
		'"transformNodes" is a list of objects',
	);
	expect(call("set_scene_settings", { properties: { "fogColor.r": 1 } })).toMatchObject({
		fogColor: [1, expect.anything(), expect.anything()],
	});
});

test("what belongs to the editor gets no parent, and isn't removed with one", () => {
	const { camera, clusteredLightContainer } = window.editor.layout.preview;
	const group = new TransformNode("group", window.scene);
	for (const own of [camera, clusteredLightContainer] as Node[]) {
		expect(() => call("set_node_parent", { nodeId: own.id, parentName: "group" })).toThrow("belongs to the editor");
		own.parent = group; // as files of older versions have it
		expect(() => call("delete_node", { nodeName: "group" })).toThrow(`"${own.name}" belongs to the editor`);
		call("set_node_parent", { nodeId: own.id });
		expect(own.parent).toBeNull();
	}
	expect(call("delete_node", { nodeName: "group" })).toEqual({ deleted: true });
});

test("answers tell what an agent can't see: the place in the world, nodes of the same name, and values that no file keeps", () => {
	const model = new TransformNode("model", window.scene);
	model.scaling.set(100, 100, 100);
	new TransformNode("lamp", window.scene).parent = model;
	const move = withNamesakes(sceneHandlers["set_node_transform"]);
	const data = { nodeName: "lamp", position: [0, 100, 0] };
	const run = () => move(window.scene, data, { editor: window.editor as Editor });
	expect(run()).toMatchObject({ position: [0, 100, 0], positionInWorld: [0, 10_000, 0] });
	expect(run()).not.toHaveProperty("namesakes");
	new TransformNode("lamp", window.scene);
	expect(run()).toMatchObject({ parentId: model.id, namesakes: [expect.stringContaining('2 nodes are called "lamp"')] });

	const properties = { "fogColor.r": 1, "metadata.level": 2, lightsEnabled: false };
	window.scene.metadata = {};
	expect(call("set_scene_settings", { properties })).toMatchObject({ unsavedProperties: ["lightsEnabled"] });
});

test("agents hear which selected nodes move with another one, and that a move has distorted something", () => {
	const [floor, chair, leg] = ["floor", "chair", "leg"].map((name) => new TransformNode(name, window.scene)) as TransformNode[];
	leg!.parent = chair!;
	window.select(chair, leg, floor);
	const { nodes } = call("get_selected_nodes") as { nodes: PlainRecord[] };
	expect(nodes.map(({ comesAlong }) => comesAlong)).toEqual([undefined, true, undefined]);

	floor!.scaling.set(8, 1, 5);
	expect(call("set_node_parent", { nodeName: "chair", parentName: "floor" })).not.toHaveProperty("message");
	call("set_node_parent", { nodeName: "chair" });
	chair!.rotation.y = 1;
	expect(call("set_node_parent", { nodeName: "chair", parentName: "floor" })["message"]).toMatch(/another form/);
});

test("a long list of nodes is read piece by piece", () => {
	const names = ["a", "b", "c"];
	const row = new TransformNode("row", window.scene);
	for (const name of names) {
		new TransformNode(name, window.scene).parent = row;
	}
	const whole = call("get_scene_hierarchy") as PlainRecord[];
	expect(call("get_scene_hierarchy", { skip: 1 })).toEqual(whole.slice(1));
	const [{ name, children }] = call("get_scene_hierarchy", { rootNodeName: "row", skip: 2 }) as unknown as [PlainRecord];
	expect([name, children.map((child: PlainRecord) => child["name"])]).toEqual(["row", ["c"]]);
});

test("one angle of a model is set, and the others stay", () => {
	const hero = new TransformNode("hero", window.scene);
	hero.rotationQuaternion = Quaternion.FromEulerAngles(0.5, 0, 0);
	call("set_node_properties", { nodeName: "hero", properties: { "rotation.y": 1 } });
	expect(hero.rotationQuaternion).toBeNull();
	expect([hero.rotation.x, hero.rotation.y]).toEqual([expect.closeTo(0.5), 1]);
});

test("while a game runs nothing of the edited scene is selected, which is told, but what changes there has to be saved", () => {
	new TransformNode("group", window.scene);
	setActivity("running");
	onTestFinished(() => setActivity("editing"));
	expect(() => call("select_node", { nodeName: "group" })).toThrow("Stop it first.");
	expect(hasUnsavedEdits()).toBe(false);
	call("rename_node", { nodeName: "group", newName: "crates" });
	expect(hasUnsavedEdits()).toBe(true);
});

test("what the user has locked is neither moved nor deleted, but can be hidden and unlocked", () => {
	const [room, chair] = ["Room", "Chair"].map((name) => new TransformNode(name, window.scene)) as [TransformNode, TransformNode];
	chair.parent = room;
	room.metadata = { isLocked: true };
	const refused: [keyof typeof handlers, PlainRecord][] = [
		["set_node_transform", { nodeName: "Chair", position: [1, 2, 3] }],
		["set_node_parent", { nodeName: "Chair" }],
		["delete_node", { nodeName: "Room" }],
		["set_node_properties", { nodeName: "Room", properties: { "position.x": 5 } }],
	];
	for (const [name, data] of refused) {
		expect(() => call(name, data), name).toThrow(/"Room".* is locked/);
	}
	expect([chair.position.asArray(), chair.parent, room.position.x]).toEqual([[0, 0, 0], room, 0]);
	call("set_node_properties", { nodeName: "Chair", properties: { "position.x": 5 } });
	call("set_node_properties", { nodeName: "Room", properties: { "metadata.isLocked": false } });
	call("delete_node", { nodeName: "Room" });
	expect(window.scene.transformNodes).toEqual([]);
});
