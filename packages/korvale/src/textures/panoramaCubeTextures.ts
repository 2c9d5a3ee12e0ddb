/*
 * Provides cube textures made from equirectangular panoramas. The constructor stores the face size
 * and then starts the load, which goes through the engine and hands the resulting internal texture
 * to the base class. The two exported classes share all of this and differ in their class names.
 */
import type { Engine } from "../engine/index.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { EnvironmentTexture } from "./cubeTexture.ts";
import type { TextureLoadOptions } from "./options.ts";
import { resolveUrl } from "./textureParsing.ts";

type PanoramaClass<T> = new (url: string | null, owner: Scene | Engine, size: number) => T;

/** From an equirectangular panorama: an image twice as wide as high that shows all directions, with high dynamic range. */
abstract class PanoramaCubeTexture extends EnvironmentTexture {
	static override serializedFields: Record<string, "value"> = { size: "value" };

	/** Pixels of one side of a face. */
	size: number;

	constructor(url: string | null, owner: Scene | Engine, size: number, options: TextureLoadOptions = {}) {
		super(url, owner, options);
		this.size = size;
		// `size` must be set before this call, because `_load` reads it. Without a URL nothing is
		// loaded, which `clone` relies on.
		if (url) {
			this._load(url, options);
		}
	}

	protected override _load(url: string, options: TextureLoadOptions): void {
		// `size` comes after the spread, so the field overrides a size in `options`.
		const internalTexture = this.getEngine()!.createRawCubeTextureFromUrl(url, { ...options, size: this.size }); // an owner has an engine
		this._setInternalTexture(internalTexture, options.onLoad, options.onError);
	}

	override clone(): this {
		const Class = this.constructor as PanoramaClass<this>;
		return this._copyTo(new Class(null, this.getScene() ?? this.getEngine()!, this.size));
	}

	/**
	 * An empty `name` counts as missing, and `url` is used instead. A record without a size gets
	 * 512.
	 */
	static _FromRecord<T extends PanoramaCubeTexture>(this: PanoramaClass<T>, record: PlainRecord, scene: Scene, rootUrl: string): T {
		// The class that was registered is the one to make.
		const texture = new this(resolveUrl(record.name || record.url, rootUrl), scene, record.size ?? 512);
		texture._readRecord(record);
		return texture;
	}
}

export class HDRCubeTexture extends PanoramaCubeTexture {
	static override serializedFields: Record<string, "value"> = {};

	override getClassName(): string {
		return "HDRCubeTexture";
	}
}

export class EXRCubeTexture extends PanoramaCubeTexture {
	static override serializedFields: Record<string, "value"> = {};

	override getClassName(): string {
		return "EXRCubeTexture";
	}
}

RegisterClass("KORVALE.HDRCubeTexture", HDRCubeTexture);
RegisterClass("KORVALE.EXRCubeTexture", EXRCubeTexture);
