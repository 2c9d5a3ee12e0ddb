import { type PlainRecord, ResolveUrl, type Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";

/** Layouts refer to images by paths relative to the project. */
export const resolveGuiImage =
	(rootUrl: string) =>
	(url: string): string =>
		ResolveUrl(url, rootUrl);

/** Shows a GUI over the view. If the scene already has it, returns the existing one. */
export function showGui({ name, uniqueId, content }: PlainRecord, scene: Scene, rootUrl: string): AdvancedDynamicTexture {
	const present = scene.textures.find((texture) => texture instanceof AdvancedDynamicTexture && texture.uniqueId === uniqueId);
	if (present) {
		return present as AdvancedDynamicTexture; // checked above
	}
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
