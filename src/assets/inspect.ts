import type { Editor } from "../editor/main.tsx";
import { FileInspectorObject } from "../tools/assets/file-inspector-object.ts";

/** The inspector shows what the file holds. */
export function inspectFile(editor: Editor, path: string): void {
	editor.layout.inspector.showTab("entity");
	editor.layout.inspector.setEditedObject(new FileInspectorObject(path));
	// Editors of other assets may cover the inspector's tab.
	editor.layout.selectTab("inspector");
}
