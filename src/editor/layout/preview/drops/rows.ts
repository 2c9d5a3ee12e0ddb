/*
 * Turns a drop from the scene tree into one edit that moves the selected meshes, groups and
 * sprites together. The selection is narrowed by listChosen, the pressed object is put first, and
 * prepare turns what can move into records that know their world position, how to move and how to
 * go back. Positions are read before the edit runs, so redo computes from the same start however
 * often it is repeated.
 */
import type { Vector3 } from "korvale";
import { isDisposed } from "../../../../tools/disposed.ts";
import { isAbstractMesh, isAnyTransformNode } from "../../../../tools/guards/nodes.ts";
import { isSprite } from "../../../../tools/guards/sprites.ts";
import { inParentSpace } from "../../../../tools/node/parent-space.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { showDropHint } from "../../../edits/drop-hint.ts";
import { runEdit } from "../../../edits/edit.ts";
import { listChosen } from "../../../edits/uppermost.ts";
import type { DropPoint } from "./drops.ts";

/**
 * One object of the move. The world position serves to compute targets, while putBack restores the
 * object's own position value, which for a child node is relative to its parent.
 */
interface Moved {
	object: { position: Vector3 };
	world: Vector3;
	moveTo(point: Vector3): void;
	putBack(): void;
}

function rememberPlace(object: Moved["object"]): () => void {
	// Copied, because moving a sprite writes into this same vector and undo would otherwise find
	// the new place in it.
	const before = object.position.clone();
	const inPlace = inParentSpace(object, "position");
	return () => inPlace(() => object.position.copyFrom(before));
}

/**
 * Gives a list of one or none, so that flatMap in dropRows drops what can't be moved.
 */
function prepare(object: unknown): Moved[] {
	if (isAbstractMesh(object) || isAnyTransformNode(object)) {
		const world = object.getAbsolutePosition().clone();
		return [{ object, world, moveTo: (point) => object.setAbsolutePosition(point), putBack: rememberPlace(object) }];
	}
	if (isSprite(object)) {
		const sprite = object as Moved["object"]; // of the engine's class
		const moveTo = (point: Vector3) => void sprite.position.copyFrom(point);
		return [{ object: sprite, world: sprite.position.clone(), moveTo, putBack: rememberPlace(sprite) }];
	}
	return []; // lights and cameras stay
}

/** Moves the objects selected in the scene tree. The pressed one goes to the point, and the others keep their distance to it. */
export function dropRows({ layout: { graph } }: EditorWindow, { point }: DropPoint, pressedId?: string): void {
	const chosen = listChosen(graph.getSelectedNodes().map(({ nodeData }) => nodeData));
	// Without a pressed id nothing matches, since String() never gives undefined.
	const pressed = chosen.find((object) => String((object as { id?: unknown }).id) === pressedId);
	// The set keeps the first of two equal entries, so the pressed object leads and isn't moved
	// twice. If it can't be moved, the first object that can takes its role as moved[0].
	const moved = [...new Set([pressed, ...chosen])].flatMap(prepare);
	// A mixed selection gets no hint: what can move does, and the rest stays.
	if (chosen.length > 0 && moved.length === 0) {
		showDropHint("Only meshes, groups and sprites move to where they are dropped. The gizmo moves lights and cameras.");
	}
	if (!point || !moved[0]) {
		return;
	}
	// With the leading object at x = 1 and the point at x = 5, the way is 4, and another object at
	// x = 2 goes to x = 6.
	const way = point.subtract(moved[0].world);
	// Disposal is checked at each undo or redo, because an object can disappear between them.
	const forEach = (move: (one: Moved) => void) => () => moved.filter(({ object }) => !isDisposed(object)).forEach(move);
	runEdit({
		objects: moved.map(({ object }) => object),
		redo: forEach((one) => one.moveTo(one === moved[0] ? point : one.world.add(way))),
		undo: forEach((one) => one.putBack()),
	});
}
