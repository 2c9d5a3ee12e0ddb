import type { BaseTexture, Scene } from "korvale";
import { isAdvancedDynamicTexture } from "../guards/texture.ts";
import { isLinked, listOwn, listShown } from "./contents.ts";

/** Several links can show the same GUI. Like games, the editor shows it once: the scene's own, or else that of the first link. */
export function listMenus(scene: Scene, isWanted: (menu: BaseTexture) => boolean = () => true): BaseTexture[] {
	const menus = new Map<number, BaseTexture>();
	for (const { texture } of [...listOwn(scene, "layers"), ...listShown(scene, "layers")]) {
		if (isAdvancedDynamicTexture(texture) && isWanted(texture) && !menus.has(texture.uniqueId)) {
			menus.set(texture.uniqueId, texture);
		}
	}
	return [...menus.values()];
}

/** Whether the scene's own GUI is visible remains the user's choice. */
export function drawMenusOnce(scene: Scene): void {
	const drawn = new Set<BaseTexture | null>(listMenus(scene));
	for (const layer of listShown(scene, "layers").filter(({ texture }) => isAdvancedDynamicTexture(texture))) {
		layer.isEnabled = isLinked(layer) ? drawn.has(layer.texture) : layer.isEnabled;
	}
}
