import type { EditorWindow } from "../../editor/editor-window.ts";
import { isRenderingVideo } from "../../tools/activity.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { reloadChangedImages, showReturnedImages } from "./changed-images.ts";
import { showReturnedScenes } from "./scene-links.ts";

/** The open scene shows what was missing when it was opened, as soon as the files are back. */
export async function showReturned(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	if (scene) {
		await Promise.all([showReturnedImages(scene), showReturnedScenes(editor)]);
	}
}

/** The same, and what other programs have made of images. These may still be writing while the assets browser lists a folder. */
export async function showChangedFiles(editor: EditorWindow): Promise<void> {
	const { preview } = editor.layout;
	if (preview.scene && !isRenderingVideo()) {
		if ((await reloadChangedImages(preview.scene)) > 0) {
			onEditedObservable.notify({ isShown: false, isFromElsewhere: true });
		}
		await showReturned(editor);
	}
}
