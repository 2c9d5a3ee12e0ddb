import type { Editor } from "../editor/main.tsx";
import { FileInspectorObject } from "../tools/assets/file-inspector-object.ts";

/** The inspector shows what the file holds. */
export function inspectFile(editor: Editor, path: string): void {
	editor.layout.inspector.setEditedObject(new FileInspectorObject(path));
	// Editors of other assets may stand before it.
	editor.layout.selectTab("inspector");
}
