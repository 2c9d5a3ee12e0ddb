import type { PlainRecord } from "korvale";
import { resolveGuiImage } from "korvale-editor-tools";
import { AdvancedDynamicTexture } from "korvale-gui";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";

/** The layout of a GUI that has changed, by its number. */
export function reloadGuiTexture({ layout: { preview } }: EditorWindow, data: PlainRecord): number {
	const gui = preview.scene?.textures.find(({ uniqueId }) => uniqueId === data.uniqueId);
	if (!(gui instanceof AdvancedDynamicTexture)) {
		return 0;
	}
	gui.parseContent(data.content, resolveGuiImage(getProjectAssetsRootUrl() ?? ""));
	return 1;
}
