import type { EditorWindow } from "../../editor/editor-window.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { followMaterialFiles } from "./material.ts";
import { findChangedMaterialFiles } from "./material-copies.ts";
import { reloadChangedLinks } from "./scene-links.ts";

/** Lets the scene show what a pull has made of its linked scenes and materials. What was edited here stays. */
export async function reloadChangedAssets(editor: EditorWindow, projectFolder: string): Promise<void> {
	await reloadChangedLinks(editor);
	const { scene } = editor.layout.preview;
	if (scene) {
		const [changed, moves] = await Promise.all([findChangedMaterialFiles(scene, projectFolder), findMovedPaths(projectFolder)]);
		followMaterialFiles(editor, scene, changed, moves);
	}
}
