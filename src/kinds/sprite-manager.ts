/*
 * Describes sprite manager nodes as an object kind and keeps what their files hold beyond what the
 * program reads. Reading notes the stored manager beside what it serializes to right then; writing
 * merges the two with its present state. The note hangs on the manager, not on the node, so it
 * counts only as long as the node has that same manager.
 */
import type { Node, PlainRecord, SpriteManager } from "korvale";
import { Ghost } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { fileForEach, readNodeOf } from "./files/file-for-each.ts";
import { keepUnread } from "./files/merge/merge.ts";
import { nameParent } from "./files/records.ts";
import type { SceneLoading } from "./files/scene-file-kind.ts";
import type { ObjectKind } from "./kind.ts";
import { addSpriteMapNode } from "./sprite-map.ts";
import { SpriteManagerNode } from "./sprites/sprite-manager-node.ts";

export function addSpriteManager(editor: EditorWindow, parent?: Node): SpriteManagerNode {
	const node = new SpriteManagerNode("New Sprite Manager Node", editor.layout.preview.scene!);
	node.parent = parent ?? null;
	return node;
}

/** What the file holds of a manager, and what this serialized to when it was read. */
const managersWhenRead = new WeakMap<SpriteManager, { stored: unknown; before: unknown }>();

function read(record: PlainRecord, loading: SceneLoading): SpriteManagerNode {
	const node = readNodeOf<SpriteManagerNode>("SpriteManagerNode")(record, loading);
	if (node.spriteManager) {
		// Serialized at once, before edits: only so can `write` tell later changes from what
		// reading left out.
		managersWhenRead.set(node.spriteManager, { stored: record.spriteManager, before: node.spriteManager.serialize() });
	}
	return node;
}

function write(node: SpriteManagerNode): PlainRecord {
	const record = node.serialize();
	nameParent(node, record);
	// Nothing is found for a node without a manager, for one that wasn't read from a file, or
	// after the manager was replaced. The record then stays as serialized.
	const known = node.spriteManager && managersWhenRead.get(node.spriteManager);
	if (known) {
		record.spriteManager = keepUnread(known.stored, known.before, record.spriteManager);
	}
	return record;
}

export const spriteManager: ObjectKind<SpriteManagerNode> = {
	classNames: ["SpriteManagerNode"],
	family: "transformNode",
	// Menus offer both kinds of nodes for sprites together.
	add: [
		{ id: "add-sprite-manager", text: "Sprite Manager", make: addSpriteManager },
		{ id: "add-sprite-map-node", text: "Sprite Map Node", make: addSpriteMapNode },
	],
	file: fileForEach<SpriteManagerNode>({
		folder: "sprite-managers",
		words: "sprite manager",
		describe: ({ name }) => `sprite manager node ${name}`,
		read,
		write,
	}),
	icon: Ghost,
	look: "fill-current/20",
	// A node without a manager holds no sprites, hence the empty list.
	getHeld: ({ spriteManager }) => spriteManager?.sprites ?? [],
};
