import { type PlainRecord, ResolveUrl, type Scene } from "korvale";
import { AdvancedDynamicTexture, Image } from "korvale-gui";

/** Layouts refer to images by paths relative to the project. */
export const resolveGuiImage =
	(rootUrl: string) =>
	(url: string): string =>
		ResolveUrl(url, rootUrl);

/** Shows a GUI over the view, with its images. If the scene already has it, returns the existing one. */
export async function showGui(layout: PlainRecord, scene: Scene, rootUrl: string): Promise<AdvancedDynamicTexture> {
	const guis = scene.textures.filter((texture) => texture instanceof AdvancedDynamicTexture);
	const gui = guis.find(({ uniqueId }) => uniqueId === layout.uniqueId) ?? createGui(layout, scene, rootUrl);
	// Otherwise, a game would begin with texts and buttons alone.
	await Promise.all([...gui.root.walk()].map((control) => control instanceof Image && control.whenLoaded()));
	return gui;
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
