import type { EditorWindow } from "../../editor/editor-window.ts";
import { isRenderingVideo } from "../../tools/activity.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { reloadChangedImages, showReturnedImages } from "./changed-images.ts";
import { showReturnedScenes } from "./scene-links.ts";

/** Shows images and linked scenes that were missing when the scene was opened, if their files exist now. */
export async function showReturned(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	if (scene) {
		await Promise.all([showReturnedImages(scene), showReturnedScenes(editor)]);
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
	}
}
