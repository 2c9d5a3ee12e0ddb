/*
 * Sets editing tools to work below two parents, one scaled a hundredfold and one mirrored on x,
 * and expects world results that don't depend on either. A case builds its parent with
 * `makeParent`, hangs a box, camera or effect below it, lets the tool act, and reads the outcome
 * in world space instead of from local values. The helpers use the `window` that `beforeEach`
 * creates, so they work only inside a test.
 */
import {
	ArcRotateCamera,
	FreeCamera,
	type Mesh,
	MeshBuilder,
	type Node,
	PhysicsAggregate,
	PhysicsPlugin,
	PhysicsShapeType,
	startPhysics,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { createSelectingEditor, type SelectingEditor } from "../../../tests/support/selecting-editor.ts";
import { addLevels, removeLevel } from "../../editor/edits/levels-of-detail.ts";
import { pasteTransform } from "../../editor/edits/paste-transform.ts";
import { focusObject, lookAlong } from "../../editor/layout/preview/cameras.ts";
import type { DropPoint } from "../../editor/layout/preview/drops/drops.ts";
import { dropRows } from "../../editor/layout/preview/drops/rows.ts";
import { TransformDrag, writeValue } from "../../editor/layout/preview/gizmo/drag.ts";
import { NodeParticleSystemSetMesh } from "../../kinds/particles/node-particle-system-set-mesh.ts";
import { Tween } from "../animation/tween.ts";
import { clearUndoRedo, undo } from "../undoredo.ts";
import { carry, keepSize, placeInWorld } from "./parent-space.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

// Below an imported model, which counts metres, and below a group that is mirrored: two parents that no tool may forget.

let window: SelectingEditor;

// The undo history and `Tween.Scene` belong to modules and outlive a test; without the reset,
// `undo()` could meet an edit of an earlier case. The constant delta ties animations to rendered
// frames instead of elapsed time.
beforeEach(() => {
	clearUndoRedo();
	window = createSelectingEditor();
	window.scene.useConstantAnimationDeltaTime = true;
	Tween.Scene = window.scene;
});

/**
 * Adding 0 turns -0 into 0, since `toEqual` tells them apart: -0.001 is rounded to -0, and would
 * differ from a plain 0.
 */
const round = (vector: Vector3) => vector.asArray().map((value) => Math.round(value * 100) / 100 + 0);
const positionOf = (node: Node) => round(node.getWorldMatrix().getTranslation());

const parents: [name: string, scaling: Vector3][] = [
	["a model in metres", new Vector3(100, 100, 100)],
	["a mirrored group", new Vector3(-1, 1, 1)],
];

/**
 * Offset, turn and scaling are combined, so a tool that takes a local value for a world value
 * misses clearly: local zero lies at x = 300 in the world.
 */
function makeParent(scaling: Vector3): TransformNode {
	const parent = new TransformNode("parent", window.scene);
	parent.position.set(300, 0, 0);
	parent.rotation.y = 0.5;
	parent.scaling.copyFrom(scaling);
	return parent;
}

function addBox(name: string, parent: Node | null): Mesh {
	const box = MeshBuilder.CreateBox(name, { size: 50 }, window.scene);
	box.parent = parent;
	// Comes after the parent is set, since the scaling to make up for is the parent's.
	keepSize(box);
	return box;
}

test.each(parents)("cameras below %s go where others go, and see the same", (_, scaling) => {
	const { scene } = window;
	const goal = addBox("goal", null);
	goal.position.set(0, 0, 900);
	// The camera without a parent sets the standard; the one below the parent must match it after
	// both moves.
	const views = [null, makeParent(scaling)].map((parent) => {
		const camera = new FreeCamera("eye", Vector3.Zero(), scene);
		camera.parent = parent;
		Object.assign(camera, placeInWorld(camera, { position: new Vector3(0, 100, -500), target: Vector3.Zero() }));
		scene.activeCamera = camera;
		return [() => focusObject(scene, goal), () => lookAlong(scene, Vector3.Up())].map((move) => {
			move();
			// An animated move needs these frames to reach its end before position and direction
			// are read.
			for (let frame = 0; frame < 60; frame++) {
				scene.render();
			}
			return [positionOf(camera), round(camera.getDirection(Vector3.Forward()))];
		});
	});
	expect(views[1]).toEqual(views[0]);
	const eye = new FreeCamera("eye", new Vector3(10, 20, 30), scene);
	eye.rotation.set(0.3, 0.7, 0.2);
	// The forward axis alone wouldn't show a lost roll, here the 0.2 about z; the up axis does.
	const sees = () => [positionOf(eye), ...[Vector3.Forward(), Vector3.Up()].map((axis) => round(eye.getDirection(axis)))];
	const before = sees();
	carry(eye, makeParent(scaling));
	expect(sees()).toEqual(before);
	const orbit = new ArcRotateCamera("orbit", 1, 1, 10, Vector3.Zero(), scene);
	pasteTransform(goal, orbit);
	expect(positionOf(orbit)).toEqual([0, 0, 900]);
});

test.each(parents)("what hangs below %s is dropped, pasted, dragged and taken back in the world", (_, scaling) => {
	const box = addBox("box", makeParent(scaling));
	const before = positionOf(box);
	window.select(box);
	dropRows(window.editor, { point: new Vector3(10, 20, 30) } as DropPoint);
	expect(positionOf(box)).toEqual([10, 20, 30]);
	undo();
	expect(positionOf(box)).toEqual(before);

	// The drag is created before the box moves, so that it can hold the start value. `finish`
	// yields both ends, and writing either back must restore its world position.
	const drag = new TransformDrag(box, "position");
	box.setAbsolutePosition(new Vector3(7, 8, 9));
	const { before: first, after } = drag.finish()!;
	writeValue(box, "position", first);
	expect(positionOf(box)).toEqual(before);
	writeValue(box, "position", after);
	expect(positionOf(box)).toEqual([7, 8, 9]);
});

test.each(parents)("effects and levels of detail below %s are as large and stand where they do elsewhere", (_, scaling) => {
	const parent = makeParent(scaling);
	const effect = new NodeParticleSystemSetMesh("fire", window.scene, parent);
	keepSize(effect);
	// One unit along the effect's own up axis must span 100 world units, whatever the parent's
	// scaling.
	expect(Vector3.TransformDirection(Vector3.Up(), effect.getWorldMatrix()).length()).toBeCloseTo(100);

	const [fine, coarse] = [addBox("fine", parent), addBox("coarse", null)];
	window.select(coarse);
	addLevels(window.editor, fine);
	removeLevel(fine, coarse);
	expect(coarse.getWorldMatrix().equalsWithEpsilon(fine.getWorldMatrix(), 1e-6)).toBe(true);
});

test.each(parents)("a body below %s falls onto the ground, and rests there", async (_, scaling) => {
	await startPhysics();
	const { scene } = window;
	scene.enablePhysics(new Vector3(0, -981, 0), new PhysicsPlugin());
	const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000 }, scene);
	new PhysicsAggregate(ground, PhysicsShapeType.BOX);
	const box = addBox("box", makeParent(scaling));
	box.setAbsolutePosition(new Vector3(300, 100, 0));
	new PhysicsAggregate(box, PhysicsShapeType.BOX, { mass: 1 });
	for (let frame = 0; frame < 90; frame++) {
		scene.getPhysicsEngine()!._step(1000 / 60);
	}
	// A box of 50 rests with its centre 25 above the ground; a precision of 0 accepts a difference
	// below 0.5.
	expect(box.getAbsolutePosition().y).toBeCloseTo(25, 0);
	expect(box.getAbsolutePosition().x).toBeCloseTo(300, 0);
});
