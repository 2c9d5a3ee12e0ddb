import type { EditorWindow } from "../../editor/editor-window.ts";
import { showReturnedImages } from "./changed-images.ts";
import { showReturnedScenes } from "./scene-links.ts";

/** The open scene shows what was missing when it was opened, as soon as the files are back. */
export async function showReturned(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	if (scene) {
		await Promise.all([showReturnedImages(scene), showReturnedScenes(editor)]);
	}
}
