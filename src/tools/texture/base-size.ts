import type { BaseTexture, PlainRecord } from "korvale";
import { isTexture } from "../guards/texture.ts";

/**
 * Notes the sizes of source pictures in a record that holds textures, for games that load smaller ones. Compressed copies
 * may have other sizes, and a picture that hasn't come has none: then the record keeps what it says.
 */
export function addBaseSizes(record: PlainRecord, textures: readonly BaseTexture[]): void {
	const sizes = new Map<number, { width: number; height: number }>();
	for (const texture of textures) {
		if (isTexture(texture) && !/^\.ktx2?$/.test(texture.getLoadedExtension())) {
			const { width, height } = texture.getBaseSize();
			if (width > 0 && height > 0) {
				sizes.set(texture.uniqueId, { width, height });
			}
		}
	}
	if (sizes.size > 0) {
		addSizes(record, sizes);
	}
}

function addSizes(record: PlainRecord, sizes: ReadonlyMap<number, object>) {
	for (const value of Object.values(record)) {
		if (typeof value !== "object" || value === null) {
			continue;
		}
		const baseSize = value.customType === "KORVALE.Texture" && sizes.get(value.uniqueId);
		if (baseSize) {
			value.metadata = { ...value.metadata, baseSize };
		} else {
			addSizes(value, sizes);
		}
	}
}
