import { type Node, TransformNode } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { selectAddedNode } from "./select.ts";

export function addTransformNode(editor: EditorWindow, parent?: Node): void {
	const node = giveNewIds(new TransformNode("New Transform Node", editor.layout.preview.scene!));
	node.parent = parent ?? null;
	selectAddedNode(editor, node);
}
