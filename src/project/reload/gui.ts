/*
 * Reads GUI layouts into the textures that show them, once a missing file is back or a file has
 * changed. The first function reads the file and hands its data to the second, which looks for
 * GUIs with the same unique id.
 */
import type { PlainRecord } from "korvale";
import { resolveGuiImage } from "korvale-editor-tools";
import { AdvancedDynamicTexture } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { missingLayouts } from "../../kinds/gui-files.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { readNumberedFile } from "../numbered-files.ts";

/** Fills GUIs whose files are back, from the trash or by a pull. */
export async function showReturnedGuis(editor: EditorWindow): Promise<void> {
	const { scene } = editor.layout.preview;
	const root = getProjectAssetsRootUrl();
	for (const gui of scene && root ? listShown(scene, "textures") : []) {
		const path = missingLayouts.get(gui);
		// A file that is still missing gives null, so its GUI stays in the map for the next call.
		const layout = path && (await readNumberedFile(`${root}assets/${path}`).catch(() => null));
		if (layout && reloadGuiTexture(editor, layout) > 0) {
			missingLayouts.delete(gui);
		}
	}
}

/** Updates a GUI whose file has changed, including its copies in linked scenes. */
export function reloadGuiTexture({ layout: { preview } }: EditorWindow, data: PlainRecord): number {
	let count = 0;
	for (const gui of preview.scene ? listShown(preview.scene, "textures") : []) {
		// Copies share the id, so the search goes on after a match.
		if (gui instanceof AdvancedDynamicTexture && gui.uniqueId === data.uniqueId) {
			gui.parseContent(data.content, resolveGuiImage(getProjectAssetsRootUrl() ?? ""));
			count++;
		}
	}
	return count;
}
