/*
 * Adds an empty transform node with new ids to the preview's scene, under the given parent or at
 * the root.
 */
import { type Node, TransformNode } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

export function addTransformNode(editor: EditorWindow, parent?: Node): TransformNode {
	const node = giveNewIds(new TransformNode("New Transform Node", editor.layout.preview.scene!));
	node.parent = parent ?? null;
	return node;
}
