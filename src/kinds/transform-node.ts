/*
 * Tells the editor how to handle plain transform nodes: how to add one, read it from a file and
 * show it with an icon.
 */
import { type Node, TransformNode } from "korvale";
import { BoxDashed } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";

/**
 * Needs an open scene in the preview. Without a parent the node gets null, which puts it at the
 * top of the scene.
 */
function addTransformNode(editor: EditorWindow, parent?: Node): TransformNode {
	const node = giveNewIds(new TransformNode("New Transform Node", editor.layout.preview.scene!));
	node.parent = parent ?? null;
	return node;
}

export const transformNode: ObjectKind<TransformNode> = {
	classNames: ["TransformNode"],
	family: "transformNode",
	add: [{ id: "add-transform-node", text: "Transform Node", palette: false, make: addTransformNode }],
	file: fileForEach({
		folder: "nodes",
		words: "transform node",
		read: (record, { scene, rootUrl }) => TransformNode.Parse(record, scene, rootUrl),
	}),
	icon: BoxDashed,
	look: "text-muted-foreground",
};
