import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isRenderingVideo } from "../../tools/activity.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { lacksOthersChanges } from "../export/others-changes.ts";
import { findGitFolder, waitForGit } from "../git/git.ts";
import { findDiscarded } from "../save/discarded-changes.ts";
import { reloadChangedImages, showReturnedImages } from "./changed-images.ts";
import { showReturnedGuis } from "./gui.ts";
import { showReturnedScenes } from "./scene-links.ts";

/** Shows images, GUIs and linked scenes that were missing when the scene was opened, if their files exist now. */
export async function showReturned(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	if (scene) {
		await Promise.all([showReturnedImages(scene), showReturnedScenes(editor), showReturnedGuis(editor)]);
	}
}

/** When git has last written its index, as far as the user was told what came with it. */
let toldIndex: number | undefined;

/** Tells once what a pull has brought that this window doesn't show. */
async function tellPulled(editor: EditorWindow): Promise<void> {
	const { scene, loadedScenePath } = editor.layout.preview;
	const projectFolder = editor.state.projectPath && paths.dirname(editor.state.projectPath);
	if (!scene || !loadedScenePath || !projectFolder) {
		return;
	}
	await waitForGit(projectFolder);
	const index = (await files.stat(paths.join(await findGitFolder(projectFolder), "index")))?.modified;
	if (index !== toldIndex) {
		toldIndex = index;
		// The next save asks about what git has only taken back.
		(await findDiscarded(scene, projectFolder, loadedScenePath)) ?? (await lacksOthersChanges(editor, true));
	}
}

/** The same, and updates images that other programs have changed. */
export async function showChangedFiles(editor: EditorWindow): Promise<void> {
	const { preview } = editor.layout;
	if (preview.scene && !isRenderingVideo()) {
		if ((await reloadChangedImages(preview.scene)) > 0) {
			onEditedObservable.notify({ isShown: false, isFromElsewhere: true });
		}
		await showReturned(editor);
		await tellPulled(editor).catch((error) => console.warn("It is unknown whether others have changed the scene.", error));
	}
}
