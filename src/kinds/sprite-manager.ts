import type { Node, PlainRecord, Scene, Sprite } from "korvale";
import { Ghost } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isSpriteManagerNode } from "../tools/guards/sprites.ts";
import { listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { keepUnread } from "./files/merge/merge.ts";
import { serializeNode } from "./files/records.ts";
import type { ObjectKind } from "./kind.ts";
import { addSpriteMapNode } from "./sprite-map.ts";
import { SpriteManagerNode } from "./sprites/sprite-manager-node.ts";

export function addSpriteManager(editor: EditorWindow, parent?: Node): SpriteManagerNode {
	const node = new SpriteManagerNode("New Sprite Manager Node", editor.layout.preview.scene!);
	node.parent = parent ?? null;
	return node;
}

/** What the file holds of a sprite, and what the sprite serialized to when it was read. */
const readSprites = new WeakMap<Sprite, { stored: PlainRecord; before: PlainRecord }>();

function read(record: PlainRecord, scene: Scene, rootUrl: string): SpriteManagerNode {
	const node = SpriteManagerNode.Parse(record, scene, rootUrl);
	for (const [index, sprite] of (node.spriteManager?.sprites ?? []).entries()) {
		readSprites.set(sprite, { stored: record.spriteManager.sprites[index], before: sprite.serialize() });
	}
	return node;
}

function write(node: SpriteManagerNode): PlainRecord {
	const record = serializeNode(node);
	const sprites = node.spriteManager?.sprites ?? [];
	for (const [index, sprite] of sprites.entries()) {
		const known = readSprites.get(sprite);
		if (known) {
			const list: unknown[] = record.spriteManager.sprites;
			list[index] = keepUnread(known.stored, known.before, list[index]);
		}
	}
	return record;
}

export const spriteManager: ObjectKind<SpriteManagerNode> = {
	classNames: ["SpriteManagerNode"],
	family: "transformNode",
	list: (scene) => listShown(scene, "transformNodes").filter(isSpriteManagerNode),
	// Menus offer both kinds of nodes for sprites together.
	add: [
		{ id: "add-sprite-manager", text: "Sprite Manager", make: addSpriteManager },
		{ id: "add-sprite-map-node", text: "Sprite Map Node", make: addSpriteMapNode },
	],
	file: fileForEach<SpriteManagerNode>({
		folder: "sprite-managers",
		words: "sprite manager",
		describe: ({ name }) => `sprite manager node ${name}`,
		read: (record, { scene, rootUrl }) => read(record, scene, rootUrl),
		write,
	}),
	clone: (node, name, { doNotCloneChildren }) => node.clone(name, node.parent, doNotCloneChildren),
	icon: Ghost,
	look: "fill-current/20",
	getHeld: ({ spriteManager }) => spriteManager?.sprites ?? [],
};
