import { isNode } from "../../../tools/guards/nodes.ts";
import type { Editor } from "../../main.tsx";
import type { GraphObject } from "./tree-node.ts";

/** Shows what an edit made in tree, inspector and gizmo; after its undo, what is still selected. */
export async function selectAfterEdit(editor: Editor, made: GraphObject | null): Promise<void> {
	const { graph, inspector, preview } = editor.layout;
	await graph.refresh();
	if (made) {
		graph.setSelectedNode(made);
	}
	const object = made ?? graph.getSelectedNodes()[0]?.nodeData ?? null;
	preview.gizmo.setAttachedObject(object && isNode(object) ? object : null);
	inspector.setEditedObject(object);
}
