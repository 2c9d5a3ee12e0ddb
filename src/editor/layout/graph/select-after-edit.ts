import { isNode } from "../../../tools/guards/nodes.ts";
import type { Editor } from "../../main.tsx";
import type { GraphObject } from "./tree-node.ts";

/** Shows what an edit made (or nothing, after its undo) in tree, inspector and gizmo. */
export async function selectAfterEdit(editor: Editor, object: GraphObject | null): Promise<void> {
	const { graph, inspector, preview } = editor.layout;
	await graph.refresh();
	if (object) {
		graph.setSelectedNode(object);
	}
	preview.gizmo.setAttachedObject(object && isNode(object) ? object : null);
	inspector.setEditedObject(object);
}
