import type { Engine } from "../engine/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture } from "./baseTexture.ts";
import type { TextureReloadOptions } from "./texture.ts";
import { resolveUrl } from "./textureParsing.ts";

/**
 * A colour lookup table (LUT) from a ".3dl" file, which is applied to whole frames. Recognized by `instanceof`, because it has no
 * class name of its own.
 */
export class ColorGradingTexture extends BaseTexture {
	constructor(url: string, owner: Scene | Engine) {
		super(owner);
		this.name = url;
		this.url = url;
		this.wrapU = this.wrapV = this.wrapR = BaseTexture.CLAMP_ADDRESSMODE;
		this._gammaSpace = false;
		if (url) {
			this._load(url);
		}
	}

	private _load(url: string, { onLoad, onError }: TextureReloadOptions = {}): void {
		this._setInternalTexture(this.getEngine()!.createTexture(url, { noMipmap: true, extension: ".3dl" }), onLoad, onError); // an owner has an engine
	}

	/** Loads the file again. With `keepUrl`, `url` still refers to the original. */
	reload(url: string | null = null, options: Omit<TextureReloadOptions, "buffer"> = {}): void {
		const source = url ?? this.internalTexture?.url ?? this.url;
		if (source) {
			this.getEngine()?.removeTextureFromCache(source);
			this.url = options.keepUrl || url === null ? this.url : url;
			this._load(source, options);
		}
	}

	override clone(): ColorGradingTexture {
		const clone = new ColorGradingTexture(this.internalTexture?.url ?? this.name, this.getScene() ?? this.getEngine()!);
		clone._copySettings(this);
		clone.name = this.name;
		return clone;
	}

	override serialize(): PlainRecord {
		return { ...super.serialize(), customType: "KORVALE.ColorGradingTexture" };
	}

	static _FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): ColorGradingTexture {
		const texture = new ColorGradingTexture(resolveUrl(record.name || record.url, rootUrl) ?? "", scene);
		texture._readRecord(record);
		return texture;
	}
}

RegisterClass("KORVALE.ColorGradingTexture", ColorGradingTexture);
