import type { PlainRecord } from "korvale";
import { resolveGuiImage } from "korvale-editor-tools";
import { AdvancedDynamicTexture } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { listShown } from "../../tools/scene/contents.ts";

/** Updates a GUI whose file has changed, including its copies in linked scenes. */
export function reloadGuiTexture({ layout: { preview } }: EditorWindow, data: PlainRecord): number {
	let count = 0;
	for (const gui of preview.scene ? listShown(preview.scene, "textures") : []) {
		if (gui instanceof AdvancedDynamicTexture && gui.uniqueId === data.uniqueId) {
			gui.parseContent(data.content, resolveGuiImage(getProjectAssetsRootUrl() ?? ""));
			count++;
		}
	}
	return count;
}
