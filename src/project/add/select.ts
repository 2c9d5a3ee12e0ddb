import type { Node } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";

/** Makes a new object the current one in tree, inspector and gizmo, so that the next key already acts on it. */
export function selectAddedNode(editor: EditorWindow, node: Node): void {
	const { graph, inspector, preview } = editor.layout;
	void graph.refresh();
	graph.setSelectedNode(node);
	inspector.setEditedObject(node);
	preview.gizmo.setAttachedObject(node);
}
