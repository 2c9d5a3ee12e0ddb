import { type PlainRecord, ResolveUrl, type Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";

/** Layouts refer to images by paths relative to the project. */
export const resolveGuiImage =
	(rootUrl: string) =>
	(url: string): string =>
		ResolveUrl(url, rootUrl);

/** Shows a GUI over the view. If the scene already has it, returns the existing one. */
export function showGui(layout: PlainRecord, scene: Scene, rootUrl: string): AdvancedDynamicTexture {
	const guis = scene.textures.filter((texture) => texture instanceof AdvancedDynamicTexture);
	return guis.find(({ uniqueId }) => uniqueId === layout.uniqueId) ?? createGui(layout, scene, rootUrl);
}

/** Creates a GUI over the view. If its layout can't be read, nothing is left of it. */
export function createGui({ name, uniqueId, content }: PlainRecord, scene: Scene, rootUrl: string): AdvancedDynamicTexture {
	const gui = AdvancedDynamicTexture.CreateFullscreenUI(name ?? "", true, scene);
	try {
		gui.parseContent(content, resolveGuiImage(rootUrl));
	} catch (error) {
		gui.dispose();
		throw error;
	}
	gui.uniqueId = uniqueId ?? gui.uniqueId;
	return gui;
}
