import { type Node, TransformNode } from "korvale";
import { BoxDashed } from "lucide-react";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isTransformNode } from "../tools/guards/nodes.ts";
import { giveNewIds } from "../tools/new-ids.ts";
import { listShown } from "../tools/scene/contents.ts";
import { fileForEach } from "./files/file-for-each.ts";
import type { ObjectKind } from "./kind.ts";

function addTransformNode(editor: EditorWindow, parent?: Node): TransformNode {
	const node = giveNewIds(new TransformNode("New Transform Node", editor.layout.preview.scene!));
	node.parent = parent ?? null;
	return node;
}

export const transformNode: ObjectKind<TransformNode> = {
	classNames: ["TransformNode"],
	family: "transformNode",
	list: (scene) => listShown(scene, "transformNodes").filter(isTransformNode),
	add: [{ id: "add-transform-node", text: "Transform Node", palette: false, make: addTransformNode }],
	file: fileForEach({
		folder: "nodes",
		words: "transform node",
		read: (record, { scene, rootUrl }) => TransformNode.Parse(record, scene, rootUrl),
	}),
	clone: (node, name, { doNotCloneChildren }) => node.clone(name, node.parent, doNotCloneChildren),
	icon: BoxDashed,
	look: "text-muted-foreground",
};
