import type { BaseTexture, Scene } from "korvale";
import { isTexture } from "../guards/texture.ts";

/** Notes the size of the source picture, for games that load smaller ones. Compressed copies may have other sizes, and a picture that hasn't come has none. */
export function storeTextureBaseSize(texture: BaseTexture): void {
	if (!isTexture(texture) || /^\.ktx2?$/.test(texture.getLoadedExtension())) {
		return;
	}
	const { width, height } = texture.getBaseSize();
	if (width > 0 && height > 0) {
		texture.metadata ??= {};
		texture.metadata.baseSize = { width, height };
	}
}

export function storeTexturesBaseSize(scene: Scene): void {
	scene.textures.forEach(storeTextureBaseSize);
}
