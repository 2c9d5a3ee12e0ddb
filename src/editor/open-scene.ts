import { files, paths } from "desktop-shell/page";
import { waitForRunningExport } from "../project/export/export.ts";
import { loadScene } from "../project/load/scene.ts";
import { noteOpenScene } from "../project/open-scene.ts";
import { saveProject, waitForRunningSave } from "../project/save/save.ts";
import { setLeavingScene } from "../tools/activity.ts";
import { clearUndoRedo, hasUnsavedEdits } from "../tools/undoredo.ts";
import { showAlert, showConfirm } from "../ui/dialog.tsx";
import type { EditorWindow } from "./editor-window.ts";
import { updateUnsavedWork } from "./unsaved-work.ts";

export interface OpenSceneOptions {
	/** For a scene that was just created: the user has already agreed to open it. */
	isNew?: boolean;
}

let isOpening = false;

/** Shows another scene of the project in place of the open one. A second request while one runs does nothing. */
export async function openScene(editor: EditorWindow, scenePath: string, options: OpenSceneOptions = {}): Promise<void> {
	if (isOpening) {
		return;
	}
	isOpening = true;
	try {
		if (await isReadyToLeave(editor, scenePath, options)) {
			await showScene(editor, scenePath);
		}
	} finally {
		setLeavingScene(false);
		isOpening = false;
	}
}

async function isReadyToLeave(editor: EditorWindow, scenePath: string, { isNew }: OpenSceneOptions): Promise<boolean> {
	if (!editor.state.projectPath || !(await files.exists(paths.join(scenePath, "config.json")))) {
		return false;
	}
	if (!isNew && !(await showConfirm("Are you sure?", "This will close the current scene and open the selected one."))) {
		return false;
	}
	for (let news = ""; ; news = "There are new changes since you saved. ") {
		const question = `${news}Do you want to save the current scene before opening the new one?`;
		const isSaveWanted = await showConfirm("Save Current Scene?", question, {
			cancelText: "Don't Save",
			confirmText: "Save",
			isHarmless: true,
		});
		setLeavingScene(true);
		if (!isSaveWanted) {
			return true;
		}
		await waitForRunningSave();
		if (!(await saveProject(editor))) {
			showAlert("The scene stays open", "It could not be saved completely. The console says why.");
			return false;
		}
		await waitForRunningExport();
		if (!hasUnsavedEdits()) {
			return true;
		}
	}
}

async function showScene(editor: EditorWindow, lastOpenedScenePath: string): Promise<void> {
	const { preview, graph, inspector } = editor.layout;
	await waitForRunningExport();
	// Nothing of the old scene may affect the new one.
	clearUndoRedo();
	void updateUnsavedWork();
	preview.setRenderScene(false); // until the other one is loaded
	await preview.reset();
	await new Promise<void>((resolve) => editor.setState({ lastOpenedScenePath }, resolve));
	try {
		await loadScene(editor, paths.dirname(editor.state.projectPath!), lastOpenedScenePath);
		await noteOpenScene(editor);
	} catch {
		// The loader has reported it.
	}
	await graph.refresh();
	inspector.setEditedObject(preview.scene ?? null);
	preview.gizmo.setAttachedObject(null);
}
