import type { Engine } from "../engine/index.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture } from "./baseTexture.ts";
import { newPicture } from "./pictures.ts";

export interface RawTextureOptions {
	samplingMode?: number;
	name?: string;
}

/** Numbers as a picture: RGBA, the row at v = 0 first. Bytes count from 0 to 255 as 0 to 1, floats as they are. */
export class RawTexture extends BaseTexture {
	noMipmap = true;

	constructor(data: ArrayBufferView, width: number, height: number, owner: Scene | Engine, options: RawTextureOptions = {}) {
		super(owner);
		this.name = options.name ?? "";
		this._gammaSpace = false;
		this._samplingMode = options.samplingMode ?? BaseTexture.NEAREST_SAMPLINGMODE;
		const picture = newPicture(null);
		Object.assign(picture, { width, height, baseWidth: width, baseHeight: height, isReady: true });
		this._showPicture(picture);
		this.update(data);
	}

	override getClassName(): string {
		return "RawTexture";
	}

	/** New numbers in the same size. */
	update(data: ArrayBufferView): void {
		const picture = this.internalTexture;
		if (!picture) {
			return;
		}
		const { width, height } = picture;
		picture.data =
			data instanceof Float32Array
				? { kind: "pixels", width, height, pixels: data, format: "float" }
				: { kind: "pixels", width, height, pixels: new Uint8Array(data.buffer, data.byteOffset, data.byteLength), format: "byte" };
		picture.version++;
	}
}
