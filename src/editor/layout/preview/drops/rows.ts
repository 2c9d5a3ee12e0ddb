import type { Vector3 } from "korvale";
import { isDisposed } from "../../../../tools/disposed.ts";
import { isAbstractMesh, isAnyTransformNode } from "../../../../tools/guards/nodes.ts";
import { isSprite } from "../../../../tools/guards/sprites.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { runEdit } from "../../../edits/edit.ts";
import type { DropPoint } from "./drops.ts";

interface Moved {
	object: { position: Vector3 };
	before: Vector3;
	moveTo(point: Vector3): void;
}

function prepare(object: unknown): Moved[] {
	if (isAbstractMesh(object) || isAnyTransformNode(object)) {
		return [{ object, before: object.position.clone(), moveTo: (point) => object.setAbsolutePosition(point) }];
	}
	if (isSprite(object)) {
		const sprite = object as Moved["object"]; // of the engine's class
		return [{ object: sprite, before: sprite.position.clone(), moveTo: (point) => void sprite.position.copyFrom(point) }];
	}
	return []; // lights and cameras stay
}

/** Moves the objects selected in the scene tree to the point where they were dropped. */
export function dropRows({ layout: { graph } }: EditorWindow, { point }: DropPoint): void {
	// Parents come before their children, so each object ends up there even if its parent was moved.
	const moved = graph.getSelectedNodes().flatMap(({ nodeData }) => prepare(nodeData));
	if (!point || moved.length === 0) {
		return;
	}
	const forEach = (move: (one: Moved) => void) => () => moved.filter(({ object }) => !isDisposed(object)).forEach(move);
	runEdit({
		objects: moved.map(({ object }) => object),
		redo: forEach(({ moveTo }) => moveTo(point)),
		undo: forEach(({ object, before }) => void object.position.copyFrom(before)),
	});
}
