import { type Node, TransformNode } from "korvale";
import type { Editor } from "../../editor/main.tsx";
import { giveNewIds } from "./identity.ts";
import { selectAddedNode } from "./select.ts";

export function addTransformNode(editor: Editor, parent?: Node): void {
	const node = giveNewIds(new TransformNode("New Transform Node", editor.layout.preview.scene!));
	node.parent = parent ?? null;
	selectAddedNode(editor, node);
}
