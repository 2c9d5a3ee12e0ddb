import type { BaseTexture, PlainRecord } from "korvale";
import { isTexture } from "../guards/texture.ts";

interface Size {
	width: number;
	height: number;
}

/** Of source images, by the numbers of their textures. */
export type BaseSizes = Map<number, Size>;

/** Compressed copies may have other sizes, and an image that hasn't loaded has none: these are left out. */
export function readBaseSizes(textures: readonly BaseTexture[]): BaseSizes {
	const sizes: BaseSizes = new Map();
	for (const texture of textures) {
		if (isTexture(texture) && !/^\.ktx2?$/.test(texture.getLoadedExtension())) {
			const { width, height } = texture.getBaseSize();
			if (width > 0 && height > 0) {
				sizes.set(texture.uniqueId, { width, height });
			}
		}
	}
	return sizes;
}

/** Notes the sizes in a record that holds textures, for games that load smaller ones. The others keep what the record says. */
export function writeBaseSizes(record: PlainRecord, sizes: BaseSizes): void {
	if (sizes.size === 0) {
		return;
	}
	for (const value of Object.values(record)) {
		if (typeof value !== "object" || value === null) {
			continue;
		}
		const baseSize = value.customType === "KORVALE.Texture" && sizes.get(value.uniqueId);
		if (baseSize) {
			value.metadata = { ...value.metadata, baseSize };
		} else {
			writeBaseSizes(value, sizes);
		}
	}
}
