import { paths } from "desktop-shell/page";
import type { BaseTexture, Material } from "korvale";
import { isSprite } from "../guards/sprites.ts";
import { isTexture } from "../guards/texture.ts";
import { giveNewIds } from "../new-ids.ts";
import { getProjectAssetsRootUrl } from "../project-configuration.ts";
import { loadUpsideDown } from "../texture/upside-down.ts";
import { UniqueNumber } from "../tools.ts";

/** Gives an imported or copied object new ids. Sprites keep their `id`, since only their `uniqueId` identifies them. */
export function configureImportedNodeIds(object: { id: string; uniqueId: number }): void {
	const keepsId: boolean = isSprite(object);
	if (keepsId) {
		object.uniqueId = UniqueNumber.Get();
	} else {
		giveNewIds(object);
	}
}

export const configureImportedMaterial = <T extends Material>(material: T): T => giveNewIds(material);

/**
 * Renames a texture that was loaded from the disk to its path in the project, so that project folders can be moved. Images are
 * loaded upside down like all others in the editor, and look the same.
 */
export function configureImportedTexture<T extends BaseTexture>(texture: T, noCheckInvertY = false): T {
	if (!paths.isAbsolute(texture.name)) {
		return texture;
	}
	// Models name them as "./wood.png" or "../pictures/wood.png"; the project knows each by one name.
	texture.name = paths.normalize(texture.name);
	if (!noCheckInvertY && isTexture(texture) && !texture.invertY && !texture.isFromBuffer()) {
		loadUpsideDown(texture, texture.name);
	}
	const root = getProjectAssetsRootUrl();
	if (root) {
		texture.name = texture.name.replace(root, () => "");
	}
	texture.url = texture.name;
	return texture;
}
