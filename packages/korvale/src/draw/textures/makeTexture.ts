import {
	ClampToEdgeWrapping,
	type CompressedPixelFormat,
	CompressedTexture,
	DataTexture,
	DataUtils,
	EquirectangularReflectionMapping,
	HalfFloatType,
	LinearFilter,
	LinearMipmapLinearFilter,
	MirroredRepeatWrapping,
	NearestFilter,
	NearestMipmapNearestFilter,
	NoColorSpace,
	RepeatWrapping,
	RGBAFormat,
	SRGBColorSpace,
	Texture,
	type Wrapping,
} from "three/webgpu";
import type { BaseTexture } from "../../textures/index.ts";
import type { TextureData } from "../../textures/internalTexture.ts";

const wrappings: readonly Wrapping[] = [ClampToEdgeWrapping, RepeatWrapping, MirroredRepeatWrapping];

/** What is sampled beyond the edges. */
export function setWrapping(texture: Texture, source: BaseTexture): void {
	texture.wrapS = wrappings[source.wrapU] ?? RepeatWrapping;
	texture.wrapT = wrappings[source.wrapV] ?? RepeatWrapping;
}

/** Half floats: unlike full ones, every GPU can filter them. */
function toHalfFloats(numbers: Float32Array): Uint16Array {
	const result = new Uint16Array(numbers.length);
	for (let index = 0; index < numbers.length; index++) {
		result[index] = DataUtils.toHalfFloat(Math.min(65504, Math.max(-65504, numbers[index]!)));
	}
	return result;
}

/** What is larger than the GPU takes would be black. */
function fit(bitmap: ImageBitmap, maxSize: number): ImageBitmap | OffscreenCanvas {
	const scale = maxSize / Math.max(bitmap.width, bitmap.height);
	if (scale >= 1) {
		return bitmap;
	}
	const [width, height] = [bitmap.width, bitmap.height].map((size) => Math.max(1, Math.floor(size * scale))) as [number, number];
	const canvas = new OffscreenCanvas(width, height);
	canvas.getContext("2d")!.drawImage(bitmap, 0, 0, width, height);
	return canvas;
}

/** The texture of three.js; null for kinds that surfaces don't show. */
function fromData(data: TextureData, maxSize: number): Texture | null {
	switch (data.kind) {
		case "image":
			return new Texture(fit(data.bitmap, maxSize));
		case "pixels": {
			const { width, height, pixels, format } = data;
			if (format === "byte") {
				return new DataTexture(pixels as Uint8Array, width, height); // as `format` says
			}
			const halves = format === "half" ? (pixels as Uint16Array) : toHalfFloats(pixels as Float32Array);
			return new DataTexture(halves, width, height, RGBAFormat, HalfFloatType);
		}
		case "panorama": {
			const texture = new DataTexture(toHalfFloats(data.pixels), data.width, data.height, RGBAFormat, HalfFloatType);
			texture.mapping = EquirectangularReflectionMapping;
			return texture;
		}
		case "compressed": {
			const [firstLevel] = data.mipmaps;
			// The numbers of the WebGL constants are three.js's own as well.
			return new CompressedTexture(data.mipmaps as never, firstLevel!.width, firstLevel!.height, data.glFormat as CompressedPixelFormat);
		}
		default:
			return null;
	}
}

/** Limits of textures on the present GPU. */
export interface TextureLimits {
	/** How sharp textures stay that are seen at a slant. */
	anisotropy: number;
	/** Pixels along one edge. */
	maxSize: number;
}

export function setFilters(texture: Texture, { samplingMode }: BaseTexture, hasMipmaps: boolean): void {
	const isNearest = samplingMode === 1; // BaseTexture.NEAREST_SAMPLINGMODE
	texture.magFilter = isNearest ? NearestFilter : LinearFilter;
	// Not the plain nearest one: WebGPU would build shaders that can't filter any other texture later on.
	texture.minFilter = isNearest ? NearestMipmapNearestFilter : hasMipmaps && samplingMode !== 2 ? LinearMipmapLinearFilter : LinearFilter;
}

/** `isColor`: the values are sRGB, to be read as linear ones. */
export function makeTexture(
	data: TextureData,
	source: BaseTexture,
	isColor: boolean,
	{ anisotropy, maxSize }: TextureLimits,
): Texture | null {
	const texture = fromData(data, maxSize);
	if (!texture) {
		return null;
	}
	const canMakeMipmaps = data.kind === "image" || (data.kind === "pixels" && data.format === "byte");
	const hasMipmaps = data.kind === "compressed" ? data.mipmaps.length > 1 : canMakeMipmaps && !(source as { noMipmap?: boolean }).noMipmap;
	texture.flipY = false;
	setWrapping(texture, source);
	if (data.kind === "panorama") {
		texture.wrapS = RepeatWrapping;
		texture.wrapT = ClampToEdgeWrapping;
	}
	setFilters(texture, source, hasMipmaps);
	texture.generateMipmaps = canMakeMipmaps && texture.minFilter === LinearMipmapLinearFilter;
	texture.anisotropy = texture.minFilter === LinearMipmapLinearFilter ? anisotropy : 1;
	texture.colorSpace = isColor && data.kind !== "panorama" ? SRGBColorSpace : NoColorSpace;
	texture.needsUpdate = true;
	return texture;
}
