/*
 * Checks that edits, undo steps and changes of the parent leave nodes at the right place in the
 * world, although steps write values relative to a parent that may have changed since. Several
 * tests record a step, change the parent or move it behind the back of the undo history, and then
 * call `undo` or `redo`. The history outlives a single test, so it is cleared before each one, and
 * the editor and both shared parents are made anew.
 */
import { ArcRotateCamera, FreeCamera, MeshBuilder, type Node, SpotLight, TransformNode, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { pasteTransform } from "../../editor/edits/paste-transform.ts";
import { setNewParentForGraphSelectedNodes } from "../../editor/edits/reparent.ts";
import { recordEdit, writeValue } from "../../editor/fields/value.ts";
import { getAngles } from "../../editor/layout/inspector/euler-angles.ts";
import type { DropPoint } from "../../editor/layout/preview/drops/drops.ts";
import { dropRows } from "../../editor/layout/preview/drops/rows.ts";
import type { Editor } from "../../editor/main.tsx";
import { addPointLight } from "../../kinds/light.ts";
import { addBoxMesh } from "../../kinds/mesh/primitives.ts";
import { sceneHandlers } from "../../mcp/tools/scene.ts";
import { toast } from "../../ui/toaster.tsx";
import { clearUndoRedo, redo, undo } from "../undoredo.ts";
import { placeInWorld } from "./parent-space.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

let window: SelectingEditor;
let crane: TransformNode;
let yard: TransformNode;

beforeEach(() => {
	clearUndoRedo();
	window = createSelectingEditor();
	crane = new TransformNode("crane", window.scene);
	// Offset, turn and scale all differ from those of the world, so a value written in the wrong
	// space shows: (10, 0, 0) below the crane is (100, 0, -20) in the world.
	crane.position.set(100, 0, 0);
	crane.rotation.y = Math.PI / 2;
	crane.scaling.set(2, 2, 2);
	yard = new TransformNode("yard", window.scene);
	yard.position.set(0, 0, 50);
});

/**
 * Uses the handler for agents, which leaves the undo history alone: one test below can still redo
 * a step afterwards. Without a parent the node goes to the top of the scene.
 */
const hang = (node: Node, parent: Node | null, preserveWorldTransform = true) =>
	sceneHandlers.set_node_parent(
		window.scene,
		{ nodeId: node.id, parentId: parent?.id, preserveWorldTransform },
		{ editor: window.editor as Editor },
	);

/** As a field does it. */
function edit(object: object, property: string, before: unknown, after: unknown) {
	writeValue({ object, property }, after);
	recordEdit({ object, property }, before, after);
}

/**
 * Adding 0 turns -0 into 0, because `toEqual` tells them apart: -0.0002 would otherwise be rounded
 * to -0.
 */
const round = (vector: Vector3) => vector.asArray().map((value) => Math.round(value * 1000) / 1000 + 0);
const positionOf = (node: Node) => round(node.getWorldMatrix().getTranslation());
const look = (node: Node) => round(Vector3.TransformDirection(Vector3.Forward(), node.getWorldMatrix()).normalize());
/**
 * A light's direction isn't part of its own world matrix, so it goes through that of the parent.
 * Normalizing removes the parent's scale.
 */
const shine = ({ direction, parent }: SpotLight) =>
	round(parent ? Vector3.TransformDirection(direction, parent.getWorldMatrix()).normalize() : direction);

const makeBox = () => MeshBuilder.CreateBox("box", {}, window.scene);
/**
 * Has a quaternion from the start, so its row edits the turn through `getAngles`.
 */
const makeModel = () => Object.assign(new TransformNode("model", window.scene), { rotationQuaternion: Vector3.Zero().toQuaternion() });
const makeLight = () => new SpotLight("lamp", new Vector3(0, 5, 0), new Vector3(0, -1, 0), 1, 1, window.scene);
const makeCamera = () => new FreeCamera("camera", new Vector3(1, 0, 0), window.scene);
const makeOrbit = () => new ArcRotateCamera("camera", 0, 1, 10, new Vector3(1, 2, 3), window.scene);

/**
 * `change` must record exactly one undo step, since the test takes back one, and `read` must show
 * a difference after it.
 */
interface Case<T extends Node> {
	make(): T;
	change(node: T): void;
	read(node: T): number[];
}
const ofKind = <T extends Node>(kind: string, row: Case<T>): [string, Case<Node>] => [kind, row as unknown as Case<Node>]; // each gets its own

test.each([
	ofKind("a box", { make: makeBox, change: (box) => edit(box, "position.x", 0, 10), read: positionOf }),
	ofKind("a box that was dropped in the viewport", {
		make: makeBox,
		change(box) {
			// `dropRows` isn't told which node to place, so the box must be selected first.
			window.select(box);
			dropRows(window.editor, { point: new Vector3(10, 20, 30) } as DropPoint);
		},
		read: positionOf,
	}),
	ofKind("a box that was set on another", { make: makeBox, change: (box) => pasteTransform(crane, box), read: positionOf }),
	ofKind<TransformNode>("a model", { make: makeModel, change: (model) => edit(getAngles(model), "rotation.y", 0, 1), read: look }),
	ofKind("a lamp", {
		make: makeLight,
		// A copy, so that the recorded old value can't change along with the light's own vector.
		change: (light) => edit(light, "direction", light.direction.clone(), new Vector3(0, 0, 1)),
		read: shine,
	}),
	ofKind<FreeCamera>("a camera that was moved", {
		make: makeCamera,
		change: (camera) => edit(camera, "position", camera.position.clone(), new Vector3(7, 8, 9)),
		read: positionOf,
	}),
	ofKind("a camera that was turned", { make: makeCamera, change: (camera) => edit(camera, "rotation.y", 0, 1), read: look }),
	ofKind("an orbiting camera", { make: makeOrbit, change: (camera) => edit(camera, "alpha", 0, 1), read: look }),
])("%s goes to where its step had put it, also below another parent", (_, { make, change, read }) => {
	const node = make();
	const before = read(node);
	change(node);
	const after = read(node);
	expect(after).not.toEqual(before);
	hang(node, crane);
	// Comes after the node. A step hangs the node under its old parent for a moment and then back,
	// which would leave it behind this sibling if its index weren't restored.
	const sibling = new TransformNode("sibling", window.scene);
	sibling.parent = crane;
	// The last undo shows that a redo below the new parent can be taken back as well.
	for (const [step, expected] of [
		[undo, before],
		[redo, after],
		[undo, before],
	] as const) {
		step();
		expect(read(node)).toEqual(expected);
		expect(crane.getChildren()).toEqual([node, sibling]);
	}
});

test.each([makeCamera, makeOrbit])("a camera below a scaled and turned parent is placed in the world", (make) => {
	const camera = make();
	camera.parent = crane;
	const [position, target] = [new Vector3(7, 8, 9), new Vector3(7, 8, -50)];
	// The position is assigned before the target, so a camera that turns towards its target does
	// so from its new place. Both points differ only in z, 9 and -50, which makes the view (0, 0,
	// -1).
	Object.assign(camera, placeInWorld(camera, { position, target }));
	expect([positionOf(camera), look(camera)]).toEqual([position.asArray(), [0, 0, -1]]);
	// What an orbiting camera looks at follows from its target. For the free one, the crane adds a
	// quarter turn, so the value for a world angle of -90 degrees is a half turn.
	if (!(camera instanceof ArcRotateCamera)) {
		Object.assign(camera, placeInWorld(camera, { rotation: new Vector3(0, -Math.PI / 2, 0) }));
		expect(look(camera)).toEqual([-1, 0, 0]);
	}
});

test("what an agent has moved along with its parent stays there", () => {
	const box = MeshBuilder.CreateBox("box", {}, window.scene);
	box.parent = crane;
	edit(box, "position.x", 0, 10);
	// The parent is still the same, so undo writes the recorded 0 as it is, and the box stays with
	// the crane instead of returning to its former place in the world.
	crane.position.set(0, 0, 0);
	undo();
	expect(box.position.asArray()).toEqual([0, 0, 0]);
});

test("a step below a parent that is gone is passed over, which is told; other steps aren't", () => {
	const tell = vi.spyOn(toast, "info");
	const box = MeshBuilder.CreateBox("box", {}, window.scene);
	box.parent = crane;
	edit(box, "isVisible", true, false);
	edit(box, "position.x", 0, 10);
	hang(box, null);
	// No other node has the crane's id, so the step finds no successor in whose space it could
	// write.
	crane.dispose();
	const before = positionOf(box);
	undo();
	expect(positionOf(box)).toEqual(before);
	expect(tell).toHaveBeenCalledWith('"box" stays where it is: "crane", below which it was moved then, is gone.');
	// The step that was passed over is used up all the same, so this one reaches the visibility,
	// which isn't relative to a parent.
	undo();
	expect(box.isVisible).toBe(true);
});

test("what hangs below a model goes on taking its steps back after the model was read anew", () => {
	const box = MeshBuilder.CreateBox("box", {}, window.scene);
	box.parent = crane;
	edit(box, "position.x", 0, 10);
	const successor = new TransformNode("crane", window.scene);
	box.parent = successor;
	crane.dispose();
	// The step knows the old crane, which is disposed, and finds its successor by this id. As that
	// is the box's present parent, 0 is written directly.
	successor.id = crane.id;
	undo();
	expect(box.position.asArray()).toEqual([0, 0, 0]);
});

test("a move to another parent is taken back to the right place, wherever an agent had hung the object before it was done again", () => {
	const box = MeshBuilder.CreateBox("box", {}, window.scene);
	box.position.x = 5;
	const before = positionOf(box);
	window.select(box);
	setNewParentForGraphSelectedNodes(window.editor, yard, true);
	undo();
	// The redo now starts below the crane instead of at the top of the scene. It must still end
	// below `yard` at the same place, and the undo after it must lead to no parent, not to the
	// crane.
	hang(box, crane);
	redo();
	expect([positionOf(box), box.parent]).toEqual([before, yard]);
	undo();
	expect([positionOf(box), box.parent]).toEqual([before, null]);
});

test("what is added below an imported model has the size and offset in the world that it has elsewhere", () => {
	const model = new TransformNode("model", window.scene);
	model.scaling.set(100, 100, 100);
	// A rotation leaves traces in the last digits of the measured scale. The exact 0.01, which is
	// 1 / 100, shows that they are rounded away.
	model.rotation.set(1, 2, 3);
	const box = addBoxMesh(window.editor, model);
	const lamp = addPointLight(window.editor, model);
	expect([box.scaling, lamp.position].map((value) => value.asArray())).toEqual([
		[0.01, 0.01, 0.01],
		[1, 1, 1],
	]);
});

test("an orbiting camera goes on looking at its target when it is given the place of an imported part", () => {
	const camera = makeOrbit();
	const part = makeModel();
	// A half turn about x, which would show if it were copied to the camera.
	part.rotationQuaternion.set(1, 0, 0, 0);
	pasteTransform(part, camera);
	expect([positionOf(camera), camera.rotationQuaternion]).toEqual([[0, 0, 0], null]);
	// From the origin, the way to the target is the target's own vector.
	expect(look(camera)).toEqual(round(camera.target.clone().normalize()));
});
