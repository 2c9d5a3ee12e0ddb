import { RegisterClass } from "korvale";
import { resolveGuiImage } from "korvale-editor-tools";
import { Image } from "korvale-gui";
import { getAssetName, getProjectAssetsRootUrl } from "../../../tools/project-configuration.ts";

/** Resolves the path of an image in a menu, which is relative to the project's folder. */
export const imageUrlRewriter = (url: string): string => resolveGuiImage(getProjectAssetsRootUrl() ?? "")(url);

/** An image of a menu that is being edited: it is found in the project, and named relative to it. */
export class GEImage extends Image {
	override get urlRewriter(): (url: string) => string {
		return super.urlRewriter ?? imageUrlRewriter;
	}

	override set urlRewriter(rewrite: ((url: string) => string) | null) {
		// Without one it would look beside the page.
		super.urlRewriter = rewrite ?? super.urlRewriter;
	}

	override serialize() {
		return { ...super.serialize(), source: getAssetName(this.source) };
	}
}

/** Call it once: all images of menus are then created like this. */
export function installProjectImages(): void {
	RegisterClass("KORVALE.GUI.Image", GEImage);
}
