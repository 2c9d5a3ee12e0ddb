import { getKind } from "../../kinds/index.ts";
import type { EditorWindow } from "../editor-window.ts";
import type { GraphObject } from "../graph-object.ts";
import { runEdit } from "./edit.ts";
import { takeOut } from "./take-out.ts";

/** Removes the objects selected in the scene tree, with all that hangs on them. */
export function removeNodes(editor: EditorWindow): void {
	removeObjects(
		editor,
		editor.layout.graph
			.getSelectedNodes()
			.map((row) => row.nodeData)
			.filter((object) => !getKind(object)?.isOnly),
	);
}

/** As one step of the history. */
export function removeObjects(editor: EditorWindow, objects: readonly GraphObject[]): void {
	const { graph, preview, inspector } = editor.layout;
	const scene = preview.scene;
	if (!scene || objects.length === 0) {
		return;
	}
	let putBack = () => {};
	runEdit({
		objects,
		redo: () => {
			putBack = takeOut(editor, objects);
		},
		undo: () => putBack(),
		action: () => {
			// Undone or done again later, it may find something else selected.
			const selected = graph.getSelectedNodes()[0]?.nodeData ?? null;
			preview.gizmo.setAttachedObject(selected);
			inspector.setEditedObject(selected ?? scene);
		},
	});
	preview.selectionOutlineLayer?.clearSelection();
}
