import { paths } from "desktop-shell/page";
import { waitForRunningExport } from "../project/export/export.ts";
import { hasUnsavedSettings, saveProjectConfiguration } from "../project/save/project-file.ts";
import { saveProject, waitForRunningSave } from "../project/save/save.ts";
import { hasUnsavedEdits } from "../tools/undoredo.ts";
import type { EditorWindow } from "./editor-window.ts";
import { tellFailure } from "./tell-failure.ts";
import { protectWork } from "./unsaved-work.ts";

/** Before the window closes or opens another project, the user is asked about unsaved edits of the scene. */
export function protectScene(editor: EditorWindow): void {
	protectWork({
		getName: () => paths.basename(editor.state.lastOpenedScenePath ?? "the new scene"),
		async isUnsaved() {
			await waitForRunningSave();
			return editor.state.projectPath !== null && hasUnsavedEdits();
		},
		async save() {
			const isSaved = await saveProject(editor);
			// The window closes only after it. What changes until then must be noticed, too.
			await waitForRunningExport();
			return isSaved;
		},
	});
}

/** The same for the settings of the project. In the window of a single scene they are discarded. */
export function protectSettings(editor: EditorWindow): void {
	if (editor.props.editedScenePath !== undefined) {
		return;
	}
	protectWork({
		getName: () => "Project settings",
		async isUnsaved() {
			await waitForRunningSave();
			return editor.state.projectPath !== null && hasUnsavedSettings(editor);
		},
		async save() {
			try {
				await saveProjectConfiguration(editor);
				return true;
			} catch (error) {
				tellFailure(editor, error, "The project's settings could not be saved: ");
				return false;
			}
		},
	});
}
