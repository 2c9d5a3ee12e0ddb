import type { Node } from "korvale";
import type { Editor } from "../../editor/main.tsx";

/** Makes a new object the current one: in the gizmo and the inspector at once, in the tree when it has its row. */
export function selectAddedNode(editor: Editor, node: Node): void {
	const { graph, inspector, preview } = editor.layout;
	void graph.refresh().then(() => graph.setSelectedNode(node));
	inspector.setEditedObject(node);
	preview.gizmo.setAttachedObject(node);
}
