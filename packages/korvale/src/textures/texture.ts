import { toBase64 } from "../misc/base64.ts";
import { isBlob } from "../misc/otherPages.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture, type TextureOwner } from "./baseTexture.ts";
import type { TextureLoadOptions } from "./options.ts";
import { retainInternalTexture } from "./textureCache.ts";
import { resolveUrl, TextureParsing } from "./textureParsing.ts";

export interface TextureReloadOptions {
	buffer?: ArrayBuffer | ArrayBufferView | Blob | null;
	/** With `keepUrl`, `url` still refers to the original while another file is shown, such as a compressed copy. */
	keepUrl?: boolean;
	/** Takes the image that another texture has loaded from there, or is loading. */
	isShared?: boolean;
	onLoad?: () => void;
	onError?: (message: string) => void;
}

export class Texture extends BaseTexture {
	static override serializedFields: Record<string, "value"> = {
		uScale: "value",
		vScale: "value",
		uOffset: "value",
		vOffset: "value",
		uAng: "value",
		vAng: "value",
		wAng: "value",
		uRotationCenter: "value",
		vRotationCenter: "value",
		noMipmap: "value",
		mimeType: "value",
	};

	uScale = 1;
	vScale = 1;
	uOffset = 0;
	vOffset = 0;
	/** Rotation in radians; `wAng` is the one in the plane of the image. */
	uAng = 0;
	vAng = 0;
	wAng = 0;
	/** Centre of the rotation. */
	uRotationCenter = 0.5;
	vRotationCenter = 0.5;
	noMipmap = false;
	mimeType: string | null = null;

	/** Flips the image vertically when it is next loaded. */
	_invertY = true;
	/** The bytes of an embedded image. Clear it once they are saved elsewhere. */
	_buffer: TextureLoadOptions["buffer"] = null;

	constructor(url: string | null, owner: TextureOwner, options: TextureLoadOptions = {}) {
		super(owner);
		this.name = url ?? "";
		this.url = url;
		this.noMipmap = options.noMipmap ?? false;
		this.mimeType = options.mimeType ?? null;
		this._invertY = options.invertY ?? true;
		this._buffer = options.buffer ?? null;
		this._samplingMode = options.samplingMode ?? BaseTexture.TRILINEAR_SAMPLINGMODE;
		this._gammaSpace = options.gammaSpace ?? null;
		if (isBlob(options.buffer)) {
			// As bytes, because serialization is synchronous.
			options.buffer.arrayBuffer().then(
				(bytes) => {
					this._buffer = this._buffer === options.buffer ? bytes : this._buffer;
				},
				() => {}, // reported as this texture's loading error
			);
		}
		if (url || options.buffer) {
			this._load(url, options);
		}
	}

	override getClassName(): string {
		return "Texture";
	}

	get invertY(): boolean {
		return this._invertY;
	}

	isFromBuffer(): boolean {
		return this._buffer !== null;
	}

	private _load(url: string | null, options: TextureLoadOptions): void {
		const internalTexture = this.getEngine()?.createTexture(url, { ...options, noMipmap: this.noMipmap, invertY: this._invertY });
		this._setInternalTexture(internalTexture ?? null, options.onLoad, options.onError);
	}

	/**
	 * Loads the image again, from `url` or from its last source. Shows the previous image until then.
	 * With a buffer, decodes those bytes instead of requesting a file.
	 */
	reload(url: string | null = null, options: TextureReloadOptions = {}): void {
		const source = url ?? this.internalTexture?.url ?? this.url;
		if (source && !options.buffer && !options.isShared) {
			this.getEngine()?.removeTextureFromCache(source);
		}
		if (url !== null && !options.keepUrl) {
			this.url = url;
		}
		const buffer = options.buffer ?? (url === null ? this._buffer : null);
		const { isShared, onLoad, onError } = options;
		this._load(source, { buffer, isShared, mimeType: this.mimeType ?? undefined, onLoad, onError });
	}

	override clone(): Texture {
		const clone = new Texture(null, this.getScene() ?? this.getEngine());
		clone._copySettings(this);
		clone.name = this.name;
		clone._invertY = this._invertY;
		clone._buffer = this._buffer;
		clone._setInternalTexture(this.internalTexture && retainInternalTexture(this.internalTexture));
		return clone;
	}

	override serialize(): PlainRecord {
		const record = super.serialize();
		record.invertY = this._invertY;
		if (typeof this._buffer === "string") {
			record.base64String = this._buffer;
		} else if (this._buffer && !isBlob(this._buffer)) {
			record.base64String = `data:${this.mimeType ?? "image/png"};base64,${toBase64(this._buffer)}`;
		}
		return record;
	}

	/** Parses any class of texture, by the replaceable `TextureParsing.parser`; null when that is impossible. */
	static Parse(record: PlainRecord, scene: Scene, rootUrl = ""): BaseTexture | null {
		return TextureParsing.parser(record, scene, rootUrl);
	}

	static _FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): Texture {
		const url = resolveUrl(record.name || record.url, rootUrl);
		const texture = new Texture(url, scene, {
			buffer: record.base64String ?? null,
			invertY: record.invertY,
			mimeType: record.mimeType ?? undefined,
			noMipmap: record.noMipmap,
		});
		texture.url = record.name ?? null;
		texture._readRecord(record);
		return texture;
	}

	/** `data` is a data URL. */
	static CreateFromBase64(data: string, name: string, scene: Scene): Texture {
		const texture = new Texture(name, scene, { buffer: data, mimeType: /^data:([^;,]+)/.exec(data)?.[1] });
		texture.url = data;
		return texture;
	}
}

RegisterClass("KORVALE.Texture", Texture);
