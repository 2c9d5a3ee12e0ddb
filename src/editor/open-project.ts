import { files } from "desktop-shell/page";
import { endImports } from "../marketplace/import-asset.ts";
import { waitForRunningExport } from "../project/export/export.ts";
import { readProjectFile } from "../project/read-project-file.ts";
import { waitForRunningSave } from "../project/save/save.ts";
import { setLeavingScene } from "../tools/activity.ts";
import { closeAllPlugins } from "../tools/plugin.ts";
import { followProjectLink } from "../tools/project-link.ts";
import { askMainProcess } from "../tools/window-messages.ts";
import { showConfirm } from "../ui/dialog.tsx";
import type { EditorWindow } from "./editor-window.ts";
import { offerToSave } from "./unsaved-work.ts";

/** Opens another project in this window. Its file is read first: if that fails, the open scene stays. */
export async function openProjectFile(editor: EditorWindow, chosenPath: string): Promise<void> {
	const path = await followProjectLink(chosenPath, files.realPath);
	await readProjectFile(path);
	try {
		if (await isReadyToLeave()) {
			await showProject(editor, path);
		}
	} finally {
		setLeavingScene(false);
	}
}

async function isReadyToLeave(): Promise<boolean> {
	const isSettled = await offerToSave();
	// Users who were just asked about unsaved edits expect the project to change, so there is no second question.
	if (isSettled !== null) {
		return isSettled;
	}
	if (!(await showConfirm("Are you sure?", "This will close the current project and open the selected one."))) {
		return false;
	}
	setLeavingScene(true);
	// While that question was open, an agent may have built something.
	return (await offerToSave()) !== false;
}

async function showProject(editor: EditorWindow, path: string): Promise<void> {
	if (!(await waitForRunningSave())) {
		throw new Error("The open project could not be saved completely, so it stays open. See the console.");
	}
	// Its files can only be written as long as the window belongs to their project.
	await waitForRunningExport();
	if (await askMainProcess("main:is-project-open", path)) {
		throw new Error(`${path} is open in another window. Two windows would save over each other's work.`);
	}
	await endImports();
	await closeAllPlugins(editor);
	await askMainProcess("main:replace-project", path);
	// A new page shows it. Open questions, scripts and agents end with this one.
	await new Promise(() => {});
}
