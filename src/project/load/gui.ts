/*
 * Puts a GUI file on the scene that is open in the preview, unless the scene already has a texture
 * with the file's number.
 */
import type { AdvancedDynamicTexture } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { createFullscreenGui } from "../../kinds/gui-files.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { findOwn } from "../../tools/scene/contents.ts";
import { showAlert } from "../../ui/show-dialog.tsx";
import { readNumberedFile } from "../numbered-files.ts";

/** Lays the GUI of a file over the open scene, once. */
export async function applyImportedGuiFile(editor: EditorWindow, absolutePath: string): Promise<AdvancedDynamicTexture | null> {
	const layout = await readNumberedFile(absolutePath);
	// Looked up only after the file was read, as the open scene may change during that wait.
	const { scene } = editor.layout.preview;
	if (!scene) {
		return null;
	}
	if (findOwn(scene, "textures", "uniqueId", layout.uniqueId)) {
		showAlert("Gui already exists", "A Gui already exists in the scene for this file.");
		return null;
	}
	return createFullscreenGui(layout, scene, getProjectAssetsRootUrl() ?? "");
}
