import { files, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import { createElement } from "react";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getKind } from "../../kinds/index.ts";
import { waitForEmbeddedImages } from "../../loader/embedded-textures.ts";
import { broadcastAssetChange } from "../../tools/asset-broadcasts.ts";
import { commitTypedText } from "../../tools/dom.ts";
import { onProjectSavedObservable } from "../../tools/observables.ts";
import { reasonOf } from "../../tools/reason.ts";
import { noteWriting } from "../../tools/running-writes.ts";
import { tellSceneIsRead } from "../../tools/scene/animation-preview.ts";
import { listOwnNodes } from "../../tools/scene/contents.ts";
import { captureView } from "../../tools/scene/screenshot.ts";
import { wait } from "../../tools/tools.ts";
import { getEditState, noteSavedState } from "../../tools/undoredo.ts";
import { toast } from "../../ui/toaster.tsx";
import { offerSaveAnyway, savePatience, waitForGit } from "../git/git.ts";
import { stageSaved } from "../git/merged-files.ts";
import { describeNewLooks } from "../material-files.ts";
import { EditorSaveProjectProgressComponent } from "../notices.tsx";
import { updateDashboardRecord } from "./dashboard-record.ts";
import { settleDiscarded } from "./discarded-changes.ts";
import { openNewScene } from "./new-scene.ts";
import { saveProjectConfiguration } from "./project-file.ts";
import { settleRenamedScene } from "./renamed-scene.ts";
import { saveScene } from "./scene.ts";
import { saveScenePreview } from "./scene-preview.ts";
import { settleTwoVersions } from "./two-versions.ts";

let running: Promise<boolean> | null = null;
let isWriting = false;
/** What the last save has told. That may stay, with an offer to save anyway. */
let notice: string | number | undefined;

/** The outcome of the running save; true when there is none. For operations that need the saved files. */
export const waitForRunningSave = (): Promise<boolean> => running ?? Promise.resolve(true);

/** In milliseconds. */
const imagesPatience = 10_000;

let held: Promise<unknown> = Promise.resolve();

/** Runs `work` while no save is running. Further saves wait for it. */
export function holdSaves<T>(work: () => Promise<T>): Promise<T> {
	const done = Promise.allSettled([held, running]).then(work);
	held = done.catch(() => {});
	return done;
}

/**
 * Saves the project file and the open scene. Returns whether everything was written; the console shows what wasn't. A call while
 * files are being written does nothing.
 */
export function saveProject(editor: EditorWindow): Promise<boolean> {
	if (isWriting) {
		return Promise.resolve(false);
	}
	const endWriting = noteWriting();
	const save = writeProject(editor)
		.then(async (isComplete) => {
			// The files are complete, so another save can start.
			if (isComplete !== null) {
				await followUp(editor);
			}
			return isComplete ?? false;
		})
		.finally(() => {
			endWriting();
			// Another one may run by now.
			if (running === save) {
				running = null;
			}
			tellSceneIsRead(editor);
		});
	running = save;
	return save;
}

/** Null when nothing was saved. */
async function writeProject(editor: EditorWindow): Promise<boolean | null> {
	if (!editor.state.projectPath) {
		return null;
	}
	commitTypedText();
	isWriting = true;
	const projectFolder = paths.dirname(editor.state.projectPath);
	if (notice !== undefined) {
		toast.dismiss(notice);
	}
	const id = toast(createElement(EditorSaveProjectProgressComponent), { duration: Number.POSITIVE_INFINITY, dismissible: false });
	notice = id;
	// The result replaces the progress notice.
	const end = { id, duration: 4000 };
	try {
		await held;
		await Promise.race([waitForEmbeddedImages(), wait(imagesPatience)]);
		if (!(await files.exists(projectFolder))) {
			throw new Error(`The project's folder "${projectFolder}" is gone. If it was renamed or moved, put it back, and save again.`);
		}
		// It may be about to rename the scene, or to change its files.
		await waitForGit(projectFolder, savePatience);
		if (!((await settleRenamedScene(editor)) && (await settleDiscarded(editor)) && (await settleTwoVersions(editor)))) {
			toast.dismiss(id);
			return null;
		}
		const state = getEditState();
		const isComplete = await writeFiles(editor);
		await stageSaved(projectFolder, editor.layout.console);
		if (isComplete) {
			noteSavedState(state);
			const { scene } = editor.layout.preview;
			const news = scene && (await describeNewLooks(scene, projectFolder).catch(() => undefined)); // everything is saved
			toast.success("Project saved", news ? { ...end, duration: 10_000, description: news } : end);
		} else {
			toast.warning("Project saved, but not everything. See the console.", end);
		}
		return isComplete;
	} catch (error) {
		const reason = reasonOf(error);
		editor.layout.console.error(`Error saving project:\n ${reason}`);
		toast.error("Error saving project", {
			...end,
			description: `It was not saved. ${reason}`,
			...offerSaveAnyway(error, () => saveProject(editor)),
		});
		return null;
	} finally {
		isWriting = false;
	}
}

/** One preview image serves the assets browser and the dashboard: a large scene takes long to draw. */
async function savePreviews(editor: EditorWindow): Promise<void> {
	const { scene, loadedScenePath } = editor.layout.preview;
	const canvas = scene ? await captureView(scene) : null;
	if (canvas && loadedScenePath && loadedScenePath === editor.state.lastOpenedScenePath) {
		await saveScenePreview(canvas, loadedScenePath).catch((error) => console.warn("The scene's preview image could not be saved.", error));
	}
	if (editor.props.editedScenePath === undefined) {
		await updateDashboardRecord(editor, canvas).catch((error) =>
			console.warn("The dashboard still shows the project's old preview image.", error),
		);
	}
}

async function followUp(editor: EditorWindow): Promise<void> {
	await savePreviews(editor);
	// Other windows may show this scene, or link to it.
	const { loadedScenePath } = editor.layout.preview;
	if (loadedScenePath) {
		broadcastAssetChange("scene", loadedScenePath);
	}
	try {
		onProjectSavedObservable.notify();
	} catch (error) {
		console.error(error);
	}
}

/** Whether the scene contains anything that the user has added. */
const holdsWork = (scene: Scene): boolean => listOwnNodes(scene).some((node) => !getKind(node)?.isEquipment);

/** Saves the project file. If that fails, the scene is saved nevertheless. */
async function saveSettings(editor: EditorWindow): Promise<boolean> {
	try {
		await saveProjectConfiguration(editor);
		return true;
	} catch (error) {
		editor.layout.console.error(`The project's settings were not saved: ${reasonOf(error)}`);
		return false;
	}
}

async function writeFiles(editor: EditorWindow): Promise<boolean> {
	const { console, preview } = editor.layout;
	if (!editor.state.lastOpenedScenePath && preview.scene && holdsWork(preview.scene)) {
		await openNewScene(editor);
	}
	const areSettingsSaved = await saveSettings(editor);
	const { lastOpenedScenePath, projectPath } = editor.state;
	if (!lastOpenedScenePath || !projectPath) {
		return areSettingsSaved;
	}
	const projectFolder = paths.dirname(projectPath);
	const name = `/${paths.relative(projectFolder, lastOpenedScenePath)}`;
	if (preview.loadedScenePath !== lastOpenedScenePath) {
		// Never save a scene that is incomplete because it is still loading or has failed to load: the files of missing objects
		// would be removed.
		console.warn(`Only the project file was saved: the scene "${name}" was not loaded completely.`);
		return false;
	}
	console.log(`Saving project "${name}"`);
	const isComplete = await saveScene(editor, projectFolder, lastOpenedScenePath);
	const isAllSaved = isComplete && areSettingsSaved;
	if (isAllSaved) {
		console.log(`Project "${name}" saved.`);
	}
	return isAllSaved;
}
