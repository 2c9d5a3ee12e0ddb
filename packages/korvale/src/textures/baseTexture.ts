import { Animation } from "../animations/animation.ts";
import type { Engine } from "../engine/index.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import { Observable } from "../misc/observable.ts";
import { CopyRecord, type PlainRecord } from "../misc/plainRecord.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";
import type { InternalTexture } from "./internalTexture.ts";
import { releaseInternalTexture } from "./textureCache.ts";

/** References to other objects, which are not enumerable. */
const textureLinks = Symbol("links");

interface TextureLinks {
	scene: Scene | null;
	engine: Engine | null;
	internalTexture: InternalTexture | null;
	/** Still loading. It replaces `internalTexture` once it is ready. */
	pending: InternalTexture | null;
	isDisposed: boolean;
	onLoad: Observable<BaseTexture>;
	onDispose: Observable<BaseTexture>;
}

/** Either a scene, whose list then contains the texture, or an engine, for textures without a scene. */
export type TextureOwner = Scene | Engine | null;

function isScene(owner: TextureOwner): owner is Scene {
	return owner !== null && "getEngine" in owner;
}

function isSettled(internalTexture: InternalTexture): boolean {
	return internalTexture.isReady || internalTexture.error !== null;
}

export class BaseTexture {
	static readonly NEAREST_SAMPLINGMODE = 1;
	static readonly BILINEAR_SAMPLINGMODE = 2;
	static readonly TRILINEAR_SAMPLINGMODE = 3;

	static readonly CLAMP_ADDRESSMODE = 0;
	static readonly WRAP_ADDRESSMODE = 1;
	static readonly MIRROR_ADDRESSMODE = 2;

	static readonly EXPLICIT_MODE = 0;
	static readonly SPHERICAL_MODE = 1;
	static readonly PLANAR_MODE = 2;
	static readonly CUBIC_MODE = 3;
	static readonly PROJECTION_MODE = 4;
	static readonly SKYBOX_MODE = 5;
	static readonly INVCUBIC_MODE = 6;
	static readonly EQUIRECTANGULAR_MODE = 7;
	static readonly FIXED_EQUIRECTANGULAR_MODE = 8;
	static readonly FIXED_EQUIRECTANGULAR_MIRRORED_MODE = 9;

	static serializedFields: Record<string, "value"> = {
		name: "value",
		url: "value",
		uniqueId: "value",
		level: "value",
		coordinatesIndex: "value",
		coordinatesMode: "value",
		wrapU: "value",
		wrapV: "value",
		wrapR: "value",
		hasAlpha: "value",
		getAlphaFromRGB: "value",
	};

	name = "";
	/** The URL or path of the image. Setting it doesn't load anything: see `reload` of `Texture`. */
	url: string | null = null;
	uniqueId = NextUniqueId();
	metadata: PlainRecord | null = null;
	reservedDataStore: PlainRecord | null = null;
	animations: Animation[] = [];

	/** Strength: a factor for the texture's values. */
	level = 1;
	/** Which texture coordinates of the mesh are used. */
	coordinatesIndex = 0;
	coordinatesMode: number = BaseTexture.EXPLICIT_MODE;
	wrapU: number = BaseTexture.WRAP_ADDRESSMODE;
	wrapV: number = BaseTexture.WRAP_ADDRESSMODE;
	wrapR: number = BaseTexture.WRAP_ADDRESSMODE;
	hasAlpha = false;
	/** Uses the brightness of the colour as alpha, for images without transparency. */
	getAlphaFromRGB = false;
	isCube = false;

	/** Null until it is set. The material's slot then determines it. */
	_gammaSpace: boolean | null = null;
	_samplingMode: number = BaseTexture.TRILINEAR_SAMPLINGMODE;
	_loadingError: boolean | null = null;

	[textureLinks]: TextureLinks;

	constructor(owner: TextureOwner) {
		this[textureLinks] = {
			scene: isScene(owner) ? owner : null,
			engine: isScene(owner) ? owner.getEngine() : owner,
			internalTexture: null,
			pending: null,
			isDisposed: false,
			onLoad: new Observable(),
			onDispose: new Observable(),
		};
		this._joinScene();
	}

	protected _joinScene(): void {
		this.getScene()?.addTexture(this);
	}

	getClassName(): string {
		return "BaseTexture";
	}

	getScene(): Scene | null {
		return this[textureLinks].scene;
	}

	getEngine(): Engine | null {
		return this[textureLinks].engine;
	}

	get isDisposed(): boolean {
		return this[textureLinks].isDisposed;
	}

	/** Colours are sRGB, not linear. */
	get gammaSpace(): boolean {
		return this._gammaSpace ?? true;
	}

	set gammaSpace(value: boolean) {
		this._gammaSpace = value;
	}

	get samplingMode(): number {
		return this._samplingMode;
	}

	updateSamplingMode(mode: number): void {
		this._samplingMode = mode;
	}

	// ── The image ──

	/** The current image. Shared with other textures of the same URL. */
	get internalTexture(): InternalTexture | null {
		return this[textureLinks].internalTexture;
	}

	/** Takes over one reference to `internalTexture`. The previous image is shown until the new one is loaded, or has failed. */
	protected _setInternalTexture(internalTexture: InternalTexture | null, onLoad?: () => void, onError?: (message: string) => void): void {
		const own = this[textureLinks];
		if (own.pending) {
			releaseInternalTexture(own.pending);
			own.pending = null;
		}
		if (internalTexture && !isSettled(internalTexture) && own.internalTexture?.isReady) {
			own.pending = internalTexture;
		} else {
			this._replaceInternalTexture(internalTexture);
		}
		if (!internalTexture) {
			return;
		}
		const finish = () => {
			if (own.isDisposed || (own.internalTexture !== internalTexture && own.pending !== internalTexture)) {
				return;
			}
			if (own.pending === internalTexture) {
				own.pending = null;
				this._replaceInternalTexture(internalTexture);
			}
			if (internalTexture.error !== null) {
				onError?.(internalTexture.error);
				return;
			}
			onLoad?.();
			own.onLoad.notify(this);
		};
		if (isSettled(internalTexture)) {
			// Callers expect to be notified only after the constructor has returned the texture.
			queueMicrotask(finish);
		} else {
			internalTexture.onLoadedObservable.addOnce(finish);
		}
	}

	private _replaceInternalTexture(internalTexture: InternalTexture | null): void {
		const own = this[textureLinks];
		const previous = own.internalTexture;
		own.internalTexture = internalTexture;
		this._loadingError = null;
		if (previous) {
			releaseInternalTexture(previous);
		}
	}

	isReady(): boolean {
		return this.internalTexture?.isReady ?? false;
	}

	hasLoadedImage(): boolean {
		return this.internalTexture?.isReady ?? false;
	}

	get loadingError(): boolean {
		return this._loadingError ?? (this.internalTexture?.error ?? null) !== null;
	}

	set loadingError(value: boolean) {
		this._loadingError = value;
	}

	/** Why there is no image. */
	get errorMessage(): string | null {
		return this.internalTexture?.error ?? null;
	}

	/** The size of the current image in pixels; 0 × 0 until it is loaded. */
	getSize(): { width: number; height: number } {
		const internalTexture = this.internalTexture;
		return { width: internalTexture?.width ?? 0, height: internalTexture?.height ?? 0 };
	}

	/** The size of the original image, even while a compressed copy is shown. */
	getBaseSize(): { width: number; height: number } {
		const internalTexture = this.internalTexture;
		const stored = this.metadata?.baseSize;
		if (stored && /^\.ktx2?$/.test(this.getLoadedExtension())) {
			return { width: stored.width, height: stored.height };
		}
		return { width: internalTexture?.baseWidth ?? 0, height: internalTexture?.baseHeight ?? 0 };
	}

	/** The extension (".png") of the file that was really loaded; empty until then. */
	getLoadedExtension(): string {
		return this.internalTexture?.loadedExtension ?? "";
	}

	get onLoadObservable(): Observable<BaseTexture> {
		return this[textureLinks].onLoad;
	}

	get onDisposeObservable(): Observable<BaseTexture> {
		return this[textureLinks].onDispose;
	}

	/** RGBA, four values per pixel, beginning with the top row; null when there is no image, or it can't be read. */
	async readPixels(): Promise<ArrayBufferView | null> {
		const { readTexturePixels } = await import("./decoding/readPixels.ts");
		return this.internalTexture ? readTexturePixels(this.internalTexture) : null;
	}

	// ── Copies and files ──

	/** A copy that shows the same image; null for textures that can't be copied. */
	clone(): BaseTexture | null {
		return null;
	}

	serialize(): PlainRecord {
		const record = SerializeFields(this, { customType: `KORVALE.${this.getClassName()}` });
		record.samplingMode = this._samplingMode;
		if (this._gammaSpace !== null) {
			record.gammaSpace = this._gammaSpace;
		}
		// Written even if undefined, so that the key keeps its position when a save adds its value. Otherwise, the next save
		// would change the file.
		record.metadata = this.metadata ? CopyRecord(this.metadata) : undefined;
		if (this.animations.length > 0) {
			record.animations = this.animations.map((animation) => animation.serialize());
		}
		return record;
	}

	/** Applies the values of a record, without loading an image. */
	_readRecord(record: PlainRecord): void {
		ParseFields(this, record, this.getScene()!); // records are parsed into scenes only
		this._samplingMode = record.samplingMode ?? this._samplingMode;
		this._gammaSpace = record.gammaSpace ?? this._gammaSpace;
		this.metadata = record.metadata ? CopyRecord(record.metadata) : null;
		this.animations = (record.animations ?? []).map(Animation.Parse);
	}

	/** Copies everything but name, ids and image. */
	protected _copySettings(source: BaseTexture): void {
		// Uses the base class's record, because that of an embedded texture would contain the whole image as text.
		const { uniqueId: _uniqueId, name: _name, ...record } = BaseTexture.prototype.serialize.call(source);
		this._readRecord(record);
	}

	dispose(): void {
		const own = this[textureLinks];
		if (own.isDisposed) {
			return;
		}
		own.isDisposed = true;
		own.scene?.stopAnimation(this);
		own.scene?.removeTexture(this);
		for (const internalTexture of [own.internalTexture, own.pending]) {
			if (internalTexture) {
				releaseInternalTexture(internalTexture);
			}
		}
		own.internalTexture = own.pending = null;
		own.onDispose.notify(this);
		own.onDispose.clear();
		own.onLoad.clear();
	}
}
