import { registerSimpleUndoRedo } from "../../../tools/undoredo.ts";
import type { EditorWindow } from "../../editor-window.ts";

/** The text is taken as it was typed, an empty one too. */
export function renameObject(editor: EditorWindow, object: { name: string }, name: string): void {
	registerSimpleUndoRedo({ executeRedo: true, object, property: "name", oldValue: object.name, newValue: name });
	void editor.layout.graph.refresh();
	editor.layout.inspector.refresh();
}
