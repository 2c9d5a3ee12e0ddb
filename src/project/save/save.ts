import { paths } from "desktop-shell/page";
import { createElement } from "react";
import { toast } from "sonner";
import type { Editor } from "../../editor/main.tsx";
import { onProjectSavedObservable } from "../../tools/observables.ts";
import { updateDashboardRecord } from "./dashboard-record.ts";
import { EditorSaveProjectProgressComponent } from "./notice.tsx";
import { saveProjectConfiguration } from "./project-file.ts";
import { saveScene } from "./scene.ts";

let running: Promise<boolean> | null = null;
let lastSaveEndTime = 0;

export const isSavingProject = (): boolean => running !== null;

/** Milliseconds since 1970; 0 before the first save. */
export const getLastProjectSaveEndTime = (): number => lastSaveEndTime;

/** The outcome of the save that runs, for those who must not go on without it. True when none does. */
export const waitForRunningSave = (): Promise<boolean> => running ?? Promise.resolve(true);

/**
 * Saves the project file and the open scene. Answers whether everything is on the disk; what is not stands on the
 * console. While a save runs, another does nothing.
 */
export function saveProject(editor: Editor): Promise<boolean> {
	if (running) {
		return Promise.resolve(false);
	}
	running = save(editor).finally(() => {
		running = null;
		lastSaveEndTime = Date.now();
		editor.layout.preview.setRenderScene(true);
	});
	return running;
}

async function save(editor: Editor): Promise<boolean> {
	if (!editor.state.projectPath) {
		return false;
	}
	const notice = toast(createElement(EditorSaveProjectProgressComponent), { duration: Number.POSITIVE_INFINITY, dismissible: false });
	let isComplete: boolean;
	try {
		isComplete = await writeProject(editor);
	} catch (error) {
		editor.layout.console.error(`Error saving project:\n ${error instanceof Error ? error.message : error}`);
		toast.error("Error saving project");
		return false;
	} finally {
		toast.dismiss(notice);
	}

	if (isComplete) {
		toast.success("Project saved");
	} else {
		toast.warning("Project saved, but not everything. See the console.");
	}
	if (editor.props.editedScenePath === undefined) {
		await updateDashboardRecord(editor).catch((error) => console.warn("The dashboard keeps the project's old picture.", error));
	}
	try {
		onProjectSavedObservable.notify();
	} catch (error) {
		console.error(error);
	}
	return isComplete;
}

async function writeProject(editor: Editor): Promise<boolean> {
	const { console, preview } = editor.layout;
	const { lastOpenedScene } = await saveProjectConfiguration(editor);
	const { lastOpenedScenePath, projectPath } = editor.state;
	if (!lastOpenedScenePath || !projectPath) {
		return true;
	}
	if (preview.loadedScenePath !== lastOpenedScenePath) {
		// The few objects of a scene that is still loading, or failed to, must never replace what its folder holds.
		console.warn(`Only the project file was saved: the scene "${lastOpenedScene}" was not loaded completely.`);
		return false;
	}
	console.log(`Saving project "${lastOpenedScene}"`);
	const isComplete = await saveScene(editor, paths.dirname(projectPath), lastOpenedScenePath);
	console.log(`Project "${lastOpenedScene}" saved.`);
	return isComplete;
}
