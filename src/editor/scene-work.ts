import { paths } from "desktop-shell/page";
import { saveProject, waitForRunningSave } from "../project/save/save.ts";
import { hasUnsavedEdits } from "../tools/undoredo.ts";
import type { EditorWindow } from "./editor-window.ts";
import { protectWork } from "./unsaved-work.ts";

/** Whoever closes the window, or opens another project in it, is asked about edits of the scene that its files don't have. */
export function protectScene(editor: EditorWindow): void {
	protectWork({
		getName: () => paths.basename(editor.state.lastOpenedScenePath ?? "the new scene"),
		async isUnsaved() {
			await waitForRunningSave();
			return editor.state.projectPath !== null && hasUnsavedEdits();
		},
		save: () => saveProject(editor),
	});
}
