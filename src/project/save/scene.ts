import { files } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { keepOrder, merge, type Versions } from "../../kinds/files/merge/merge.ts";
import { toFileText } from "../../kinds/files/records.ts";
import { findWrongValues, leaveOut } from "../../kinds/files/unread-values.ts";
import { kinds } from "../../kinds/index.ts";
import type { ObjectKind } from "../../kinds/kind.ts";
import { reasonOf } from "../../tools/reason.ts";
import { endPreviews } from "../../tools/scene/animation-preview.ts";
import { keepOwn } from "../../tools/scene/contents.ts";
import { overtakenError } from "../folder-transaction.ts";
import { mergeConflicts } from "../git/merge-conflicts.ts";
import { separateIdentities } from "../identities.ts";
import { keepLooks, refreshMaterialFiles } from "../material-files.ts";
import { followNamed, followSavedMoves } from "../moves/follow-others.ts";
import { recordMovesInGit } from "../moves/moves-in-git.ts";
import { noteSavedScene, recordMovesOutside } from "../moves/moves-outside.ts";
import { finishMoves } from "../moves/rewrite-references.ts";
import { type SaveSceneProgressComponent, showSaveSceneProgressDialog } from "../progress.tsx";
import { recoverInterruptedTransaction } from "../recover-transaction.ts";
import { followMaterials } from "../reload/material-copies.ts";
import { completeLinks } from "../reload/scene-links.ts";
import { applySceneFields } from "../scene-fields.ts";
import { getSceneFiles } from "../scene-files.ts";
import { checkScenePath, ensureSceneFolders } from "../scene-folder.ts";
import { withSceneLock } from "../scene-lock.ts";
import { writeSceneView } from "../scene-view.ts";
import { noteCommit } from "./discarded-changes.ts";
import { saveMergedDecals } from "./merged-decals.ts";
import { followRenamedGroups } from "./renamed-groups.ts";
import { SceneWriter } from "./scene-writer.ts";
import { serializeEditorCamera, serializeSceneSettings, settingsName } from "./settings.ts";

/**
 * Writes the scene of the viewport into its folder: one file for each object, and only those that differ. Returns
 * whether everything could be written; the console names what could not.
 */
export async function saveScene(editor: EditorWindow, projectPath: string, scenePath: string): Promise<boolean> {
	const scene = editor.layout.preview.scene!;
	endPreviews(scene);
	// First: the viewport rests from here on, and leaves the page to the save.
	const progress = await showSaveSceneProgressDialog(editor, "Saving scene");
	try {
		for (let attempt = 1; ; attempt++) {
			try {
				return await mergeAndWrite(editor, scene, projectPath, scenePath, progress);
			} catch (error) {
				// What others have just written is merged, too, unless they never stop.
				if (error !== overtakenError || attempt === 5) {
					throw error;
				}
			}
		}
	} finally {
		progress.dispose();
	}
}

async function mergeAndWrite(
	editor: EditorWindow,
	scene: Scene,
	projectPath: string,
	scenePath: string,
	progress: SaveSceneProgressComponent,
): Promise<boolean> {
	if (!(await isSceneFolder(editor, projectPath, scenePath))) {
		return false;
	}
	await mergeConflicts(projectPath, editor.layout.console);
	followNamed(scene, projectPath, [...(await recordMovesInGit(projectPath)), ...(await recordMovesOutside(projectPath, scenePath))]);
	progress.setName("Updating assets links");
	const areMovesFinished = await finishMoves(editor, projectPath);
	progress.setName("Saving scene");
	await completeLinks(editor);
	followMaterials(scene);
	await keepLooks(editor, scene, projectPath, scenePath);
	const isComplete = await withSceneLock(scenePath, async () => {
		// Another window may have moved it since. It must not be created again under its old name.
		if (!(await isSceneFolder(editor, projectPath, scenePath))) {
			return false;
		}
		return writeSceneFolder(editor, scene, projectPath, scenePath, progress);
	});
	await noteCommit(scene, projectPath);
	await noteSavedScene(projectPath, scenePath).catch((error) =>
		console.warn("The scene won't be found if another program moves it before the next save.", error),
	);
	if (isComplete) {
		await followRenamedGroups(editor, scene, projectPath);
	}
	await writeSceneView(projectPath, scenePath, serializeEditorCamera(editor) ?? null).catch((error) =>
		console.warn("The current view could not be saved: the scene will open with the previous one.", error),
	);
	return isComplete && areMovesFinished;
}

async function writeSceneFolder(
	editor: EditorWindow,
	scene: Scene,
	projectPath: string,
	scenePath: string,
	progress: SaveSceneProgressComponent,
): Promise<boolean> {
	const writer = new SceneWriter(editor, projectPath, scenePath, getSceneFiles(scene));
	try {
		await ensureSceneFolders(scenePath);
		// Of another window, which has crashed meanwhile.
		const warning = await recoverInterruptedTransaction(scenePath, () => progress.setName("Finishing an interrupted save"));
		if (warning) {
			editor.layout.console.warn(warning);
		}
		progress.setName("Saving scene");
		await writer.open();
		await followSavedMoves(scene, projectPath, scenePath);
		await writeScene(editor, scene, writer, progress);
		if (scene.isDisposed) {
			// Its lists are empty by now, and all files would count as those of removed objects.
			throw new Error("The scene was closed while it was saved. Its folder stays as it was.");
		}
		await writer.settle();
		// Before the folder changes: what a load takes from a material's file must never be older than the scene.
		const areMaterialsSaved = await refreshMaterialFiles(editor, scene, projectPath, () => writer.checkIsCurrent());
		await writer.finish();
		return areMaterialsSaved && !writer.hasFailures;
	} finally {
		await writer.close();
	}
}

async function isSceneFolder(editor: EditorWindow, projectPath: string, scenePath: string): Promise<boolean> {
	await checkScenePath(projectPath, scenePath);
	const status = await files.stat(scenePath);
	if (!status) {
		throw new Error(`The folder "${scenePath}" is gone. Put it back, or an empty one in its place, and save again.`);
	}
	if (!status.isFolder) {
		editor.layout.console.error("The scene path is not a directory.");
	}
	return status.isFolder;
}

async function writeScene(editor: EditorWindow, scene: Scene, writer: SceneWriter, progress: SaveSceneProgressComponent) {
	separateIdentities(scene);
	const find = ({ file, list }: ObjectKind) => keepOwn((file && (file.find ?? list)?.(scene)) || []);
	const step = 100 / kinds.reduce((count, kind) => count + find(kind).length, 0);
	for (const kind of kinds) {
		const saver = kind.file?.startSaving(writer, scene);
		for (const object of find(kind)) {
			await saver?.save(object);
			progress.step(step);
		}
	}
	await saveSettings(editor, scene, writer);
	progress.setName("Merging decals");
	await saveMergedDecals(editor, scene, writer);
}

async function saveSettings(editor: EditorWindow, scene: Scene, writer: SceneWriter) {
	const former = writer.getFormer(settingsName);
	const theirs = writer.getOthers(settingsName);
	if (theirs) {
		showOthersFields(editor, scene, { before: former, theirs, ours: serializeSceneSettings(editor, scene) });
	}
	const now = serializeSceneSettings(editor, scene);
	// The view that a file has stays in it, wherever the user looks from now: effects know the camera by the id in there.
	const editorCamera = former?.editorCamera ?? now.editorCamera;
	const settings = keepOrder(former, { ...now, ...(editorCamera && { editorCamera }) });
	await writer.save(null, settingsName, "Failed to write configuration.", () => toFileText(settings));
}

/** The user sees a colleague's fog and sky from now on. What else the settings hold waits for the next opening, as textures would. */
function showOthersFields(editor: EditorWindow, scene: Scene, versions: Versions & { ours: PlainRecord }) {
	const merged = merge(versions).value as PlainRecord; // merging records gives a record
	const { environment, ...valid } = leaveOut(merged, findWrongValues(merged, versions.ours));
	const { environmentTexture: _, ...light } = environment ?? {};
	applySceneFields(scene, { ...valid, environment: light }, "", (error) =>
		editor.layout.console.warn(`Others have changed the settings of the scene: ${reasonOf(error)}`),
	);
}
