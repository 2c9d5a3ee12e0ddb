/*
 * Turns the text of a drag into a new sprite of the manager that the text names. The payload is
 * read leniently, the node is looked up by its id, and without a sprite manager the drop ends
 * before anything is created. The sprite then gets its place, cell and size in that order, and the
 * gizmo is attached to it.
 */
import { Sprite } from "korvale";
import { isSpriteManagerNode } from "../../../../tools/guards/sprites.ts";
import { findOwn } from "../../../../tools/scene/contents.ts";
import { UniqueNumber } from "../../../../tools/tools.ts";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import type { SpriteDragPayload } from "../../../dragged.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import type { DropPoint } from "./drops.ts";

function readPayload(text: string): Partial<SpriteDragPayload> {
	try {
		// The text "null" is valid JSON, and its result couldn't be destructured by the caller.
		return JSON.parse(text) ?? {};
	} catch {
		return {}; // a drag from elsewhere
	}
}

/**
 * Creates a sprite with the dragged cell at this point. Its sheet stays selected, so that the next cell can follow. There is no
 * undo step.
 */
export function dropSprite(editor: EditorWindow, dragged: string, { point }: DropPoint): void {
	const { preview } = editor.layout;
	const { cellIndex, cellRef, spriteNodeId } = readPayload(dragged);
	const node = preview.scene && findOwn(preview.scene, "transformNodes", "id", spriteNodeId);
	const manager = isSpriteManagerNode(node) ? node.spriteManager : null;
	if (!manager) {
		return;
	}
	const sprite = new Sprite(`sprite-${manager.sprites.length}`, manager);
	sprite.uniqueId = UniqueNumber.Get();
	if (point) {
		sprite.position.copyFrom(point);
	}
	if (typeof cellRef === "string") {
		sprite.cellRef = cellRef;
	} else {
		// A missing or unreadable index becomes cell 0.
		sprite.cellIndex = Number(cellIndex) || 0;
	}
	// The sprite is passed here, so its cell has to be set before.
	const { w, h } = manager.getCell(sprite) ?? { w: 1, h: 1 };
	const scale = 100 / Math.max(w, h);
	// A frame of the atlas gives its source size unscaled. Other cells are scaled until the longer
	// side is 100; without a known cell, the sprite is 100 by 100.
	const size = manager.atlas?.frames[sprite.cellRef]?.sourceSize ?? { w: w * scale, h: h * scale };
	sprite.width = size.w;
	sprite.height = size.h;
	preview.gizmo.setAttachedObject(sprite);
	noteOtherEdit({ isShown: true, object: sprite });
}
