import { type PlainRecord, ResolveUrl, type Scene } from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";

/** Layouts name their images relative to the project's folder. */
export const resolveGuiImage =
	(rootUrl: string) =>
	(url: string): string =>
		ResolveUrl(url, rootUrl);

/** Lays a GUI over the view. One that the scene has already is that one. */
export function showGui({ name, uniqueId, content }: PlainRecord, scene: Scene, rootUrl: string): AdvancedDynamicTexture {
	const present = scene.textures.find((texture) => texture instanceof AdvancedDynamicTexture && texture.uniqueId === uniqueId);
	if (present) {
		return present as AdvancedDynamicTexture; // just looked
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
