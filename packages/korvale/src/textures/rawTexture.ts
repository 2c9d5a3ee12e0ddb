/*
 * Makes textures from numbers in memory, without loading or decoding. The constructor creates an
 * internal texture that is ready at once and then calls `update`, which also serves for later
 * changes.
 */
import type { Engine } from "../engine/index.ts";
import { GetBuiltInClass } from "../misc/otherPages.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture } from "./baseTexture.ts";
import { createInternalTexture } from "./textureCache.ts";

export interface RawTextureOptions {
	samplingMode?: number;
	name?: string;
}

/** A texture from numbers: RGBA, beginning with the row at v = 0. Bytes from 0 to 255 become 0 to 1, floats stay the same. */
export class RawTexture extends BaseTexture {
	noMipmap = true;

	constructor(data: ArrayBufferView, width: number, height: number, owner: Scene | Engine, options: RawTextureOptions = {}) {
		super(owner);
		this.name = options.name ?? "";
		this._gammaSpace = false;
		this._samplingMode = options.samplingMode ?? BaseTexture.NEAREST_SAMPLINGMODE;
		// Created outside the cache, so no other texture finds it by URL.
		const internalTexture = createInternalTexture(null);
		Object.assign(internalTexture, { width, height, baseWidth: width, baseHeight: height, isReady: true });
		this._setInternalTexture(internalTexture);
		// Must follow `_setInternalTexture`, since `update` does nothing without an internal
		// texture.
		this.update(data);
	}

	override getClassName(): string {
		return "RawTexture";
	}

	/** Replaces the numbers. The size stays the same. */
	update(data: ArrayBufferView): void {
		const internalTexture = this.internalTexture;
		if (!internalTexture) {
			return;
		}
		const { width, height } = internalTexture;
		const { buffer, byteOffset, byteLength } = data;
		// The new array looks at the caller's memory, not at a copy. The length isn't checked: 2 ×
		// 2 pixels need 16 numbers, which as floats are 64 bytes, and 64 / 4 = 16.
		internalTexture.data =
			GetBuiltInClass(data) === "Float32Array"
				? { kind: "pixels", width, height, pixels: new Float32Array(buffer, byteOffset, byteLength / 4), format: "float" }
				: { kind: "pixels", width, height, pixels: new Uint8Array(buffer, byteOffset, byteLength), format: "byte" };
		internalTexture.version++;
	}
}
