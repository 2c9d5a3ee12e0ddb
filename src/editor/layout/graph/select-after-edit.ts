import { isNode } from "../../../tools/guards/nodes.ts";
import type { EditorWindow } from "../../editor-window.ts";
import type { GraphObject } from "./tree-node.ts";

/**
 * Shows what an edit made in tree, inspector and gizmo; after its undo, what is still selected. All at once: the next key
 * may be Delete, and must find the new selection.
 */
export function selectAfterEdit(editor: EditorWindow, made: GraphObject | null): void {
	const { graph, inspector, preview } = editor.layout;
	void graph.refresh();
	if (made) {
		graph.setSelectedNode(made);
	}
	const object = made ?? graph.getSelectedNodes()[0]?.nodeData ?? null;
	preview.gizmo.setAttachedObject(object && isNode(object) ? object : null);
	inspector.setEditedObject(object);
}
