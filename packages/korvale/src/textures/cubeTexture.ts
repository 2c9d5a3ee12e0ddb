import type { Engine } from "../engine/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture } from "./baseTexture.ts";
import type { TextureLoadOptions } from "./options.ts";
import type { TextureReloadOptions } from "./texture.ts";
import { retainInternalTexture } from "./textureCache.ts";
import { resolveUrl, TextureParsing } from "./textureParsing.ts";

/** An environment map: everything that is visible from one point, for image-based lighting, reflections or a skybox. */
export abstract class EnvironmentTexture extends BaseTexture {
	static override serializedFields: Record<string, "value"> = { rotationY: "value", invertZ: "value" };

	/** Rotation of the environment, in radians. */
	rotationY = 0;
	invertZ = false;
	override isCube = true;
	override coordinatesMode: number = BaseTexture.CUBIC_MODE;

	constructor(url: string | null, owner: Scene | Engine, options: TextureLoadOptions = {}) {
		super(owner);
		this.name = url ?? "";
		this.url = url;
		this.wrapU = this.wrapV = this.wrapR = BaseTexture.CLAMP_ADDRESSMODE;
		this._gammaSpace = options.gammaSpace ?? null;
	}

	protected abstract _load(url: string, options: TextureLoadOptions): void;

	/** Loads the file again. With `keepUrl`, `url` still refers to the original. */
	reload(url: string | null = null, { keepUrl, isShared, onLoad, onError }: Omit<TextureReloadOptions, "buffer"> = {}): void {
		const source = url ?? this.internalTexture?.url ?? this.url;
		if (source) {
			if (!isShared) {
				this.getEngine()?.removeTextureFromCache(source);
			}
			this.url = keepUrl || url === null ? this.url : url;
			this._load(source, { extension: this.internalTexture?.loadedExtension || undefined, onLoad, onError });
		}
	}

	protected _copyTo<T extends EnvironmentTexture>(clone: T): T {
		clone._copySettings(this);
		clone.name = this.name;
		clone._setInternalTexture(this.internalTexture && retainInternalTexture(this.internalTexture));
		return clone;
	}
}

/** Loads a prefiltered ".env" file, or another single file with all directions. */
export class CubeTexture extends EnvironmentTexture {
	static override serializedFields: Record<string, "value"> = {};

	constructor(url: string | null, owner: Scene | Engine, options: TextureLoadOptions = {}) {
		super(url, owner, options);
		if (url) {
			this._load(url, options);
		}
	}

	protected override _load(url: string, options: TextureLoadOptions): void {
		this._setInternalTexture(this.getEngine()!.createCubeTexture(url, options), options.onLoad, options.onError); // an owner has an engine
	}

	override getClassName(): string {
		return "CubeTexture";
	}

	override clone(): CubeTexture {
		return this._copyTo(new CubeTexture(null, this.getScene() ?? this.getEngine()!));
	}

	/** Parses any class of environment texture, by the replaceable `TextureParsing.parser`. */
	static Parse(record: PlainRecord, scene: Scene, rootUrl = ""): CubeTexture | null {
		const customType = record.customType ?? "KORVALE.CubeTexture";
		return TextureParsing.parser({ ...record, customType }, scene, rootUrl) as CubeTexture | null; // the record names a cube's class
	}

	static _FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): CubeTexture {
		const texture = new CubeTexture(resolveUrl(record.name || record.url, rootUrl), scene);
		texture._readRecord(record);
		return texture;
	}

	static CreateFromPrefilteredData(url: string, scene: Scene): CubeTexture {
		return new CubeTexture(url, scene, { extension: ".env" });
	}
}

RegisterClass("KORVALE.CubeTexture", CubeTexture);
