import type { Node } from "korvale";
import { BrickWall } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isSpriteMapNode } from "../tools/guards/sprites.ts";
import { listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";
import { createTile, SpriteMapNode } from "./sprites/sprite-map-node.ts";

export function addSpriteMapNode(editor: EditorWindow, parent?: Node): SpriteMapNode {
	const node = new SpriteMapNode("New Sprite Map Node", editor.layout.preview.scene!);
	node.tiles = [createTile("Default")];
	node.parent = parent ?? null;
	return node;
}

export const spriteMap: ObjectKind<SpriteMapNode> = {
	classNames: ["SpriteMapNode"],
	family: "transformNode",
	list: (scene) => listShown(scene, "transformNodes").filter(isSpriteMapNode),
	file: fileForEach<SpriteMapNode>({
		folder: "sprite-maps",
		words: "sprite map",
		describe: ({ name }) => `sprite map node ${name}`,
		read: (record, { scene, rootUrl }) => SpriteMapNode.Parse(record, scene, rootUrl),
	}),
	clone: (node, name, { doNotCloneChildren }) => node.clone(name, node.parent, doNotCloneChildren),
	icon: BrickWall,
};
