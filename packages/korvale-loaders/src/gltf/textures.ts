/*
 * Turns the texture records of a glTF file into engine textures for the materials that name them.
 * A request passes two stores: one holds the finished textures of the current material, keyed by
 * their settings, the other the first texture made of each image, kept across materials. What
 * neither has is made from the image's address or bytes, then given its wrapping, filtering and
 * placement. startMaterial has to run before the reads of each material, or materials would share
 * texture objects.
 */
import { BaseTexture, type Scene, Texture } from "korvale";
import { entry, number, numbers, own } from "./checks.ts";
import type { GltfTextureInfo } from "./gltfTypes.ts";
import type { GltfResources, GltfSource } from "./resources.ts";

const wrapModes: Record<number, number> = {
	33071: BaseTexture.CLAMP_ADDRESSMODE,
	33648: BaseTexture.MIRROR_ADDRESSMODE,
	10497: BaseTexture.WRAP_ADDRESSMODE,
};

const nearest = 9728;
const nearestMipmapNearest = 9984;
const bilinearKinds = [9729, 9985];

/**
 * The order of the tests decides mixed cases: a nearest magnification wins over any minification.
 * Without a minFilter, 0 stands in, which is in no list, so the result is trilinear.
 */
function samplingModeOf(magFilter: number | undefined, minFilter: number | undefined): number {
	if (magFilter === nearest || minFilter === nearest || minFilter === nearestMipmapNearest) {
		return BaseTexture.NEAREST_SAMPLINGMODE;
	}
	return bilinearKinds.includes(minFilter ?? 0) ? BaseTexture.BILINEAR_SAMPLINGMODE : BaseTexture.TRILINEAR_SAMPLINGMODE;
}

/** Makes each texture once for a material: a change of its tiling must not reach others. */
export class TextureReader {
	private readonly _textures = new Map<string, Texture>();
	/** The first texture of each image; others share its internal texture. */
	private readonly _byImage = new Map<number, Texture>();

	constructor(
		private readonly _source: GltfSource,
		private readonly _resources: GltfResources,
		private readonly _scene: Scene,
	) {}

	startMaterial(): void {
		this._textures.clear();
	}

	/** Null if the texture names no image of a known format. */
	read(info: GltfTextureInfo, level = 1): Texture | null {
		// The level is part of the key because the texture object carries it: one image read at 1
		// and at 0.5 gives two textures.
		const key = JSON.stringify([info, level]);
		const known = this._textures.get(key);
		if (known) {
			return known;
		}
		const texture = this._make(info);
		if (!texture) {
			return null;
		}
		texture.level = level;
		this._textures.set(key, texture);
		return texture;
	}

	private _make(info: GltfTextureInfo): Texture | null {
		const { json } = this._source;
		const record = entry(json.textures, info.index, "texture");
		const { extensions } = record;
		// Image 0 counts as a source, since only null and undefined pass on to the extensions.
		const image =
			record.source ??
			extensions?.EXT_texture_webp?.source ??
			extensions?.EXT_texture_avif?.source ??
			extensions?.KHR_texture_basisu?.source;
		if (image === undefined) {
			console.warn(`"${this._source.fileName}" loads without texture ${info.index}, which names no image that can be read.`);
			return null;
		}
		const texture = this._showImage(image);
		const sampler = record.sampler === undefined ? {} : entry(json.samplers, record.sampler, "sampler");
		texture.wrapU = own(wrapModes, sampler.wrapS) ?? BaseTexture.WRAP_ADDRESSMODE;
		texture.wrapV = own(wrapModes, sampler.wrapT) ?? BaseTexture.WRAP_ADDRESSMODE;
		texture.updateSamplingMode(samplingModeOf(sampler.magFilter, sampler.minFilter));

		const placement = info.extensions?.KHR_texture_transform;
		texture.coordinatesIndex = number(placement?.texCoord ?? info.texCoord, 0, "a texture's coordinate set");
		if (placement) {
			[texture.uOffset, texture.vOffset] = numbers(placement.offset, [0, 0], "a texture's offset") as [number, number];
			[texture.uScale, texture.vScale] = numbers(placement.scale, [1, 1], "a texture's scale") as [number, number];
			texture.wAng = number(placement.rotation, 0, "a texture's rotation");
			// The extension turns about the origin of the coordinates, not about the image's
			// middle.
			texture.uRotationCenter = texture.vRotationCenter = 0;
		}
		return texture;
	}

	private _showImage(index: number): Texture {
		const shown = this._byImage.get(index);
		if (shown) {
			return shown.clone();
		}
		const image = entry(this._resources.images, index, "image");
		const { rootUrl, fileName, json } = this._source;
		let texture: Texture;
		if ("url" in image) {
			texture = new Texture(image.url, this._scene, { invertY: false });
		} else {
			// The address is only a label here, different for each image of a file; the pixels
			// come from the buffer.
			texture = new Texture(`data:${rootUrl}${fileName}#image${index}`, this._scene, {
				buffer: image.bytes,
				mimeType: image.mimeType,
				invertY: false,
			});
			texture.name = json.images?.[index]?.name || `${fileName}#image${index}`;
		}
		this._byImage.set(index, texture);
		return texture;
	}
}
