/*
 * Describes sprite map nodes as an object kind and makes new ones. It has no `add` entry of its
 * own: the sprite manager kind offers `addSpriteMapNode` in its menu entries.
 */
import type { Node } from "korvale";
import { BrickWall } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { fileForEach, readNodeOf } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { createTile, SpriteMapNode } from "./sprites/sprite-map-node.ts";

export function addSpriteMapNode(editor: EditorWindow, parent?: Node): SpriteMapNode {
	const node = new SpriteMapNode("New Sprite Map Node", editor.layout.preview.scene!);
	// A new node starts with one tile, named "Default", instead of an empty list.
	node.tiles = [createTile("Default")];
	node.parent = parent ?? null;
	return node;
}

export const spriteMap: ObjectKind<SpriteMapNode> = {
	classNames: ["SpriteMapNode"],
	family: "transformNode",
	file: fileForEach<SpriteMapNode>({
		folder: "sprite-maps",
		words: "sprite map",
		describe: ({ name }) => `sprite map node ${name}`,
		read: readNodeOf("SpriteMapNode"),
	}),
	icon: BrickWall,
};
