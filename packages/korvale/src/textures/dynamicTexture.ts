import { fromBase64, toBase64 } from "../misc/base64.ts";
import { GetReason } from "../misc/otherPages.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture, type TextureOwner } from "./baseTexture.ts";
import { flipRows } from "./decoding/rawPixels.ts";
import type { InternalTexture } from "./internalTexture.ts";
import { createInternalTexture } from "./textureCache.ts";

const canvasOf = Symbol("canvas");
const encodedOf = Symbol("encoded");

/** Serialization is synchronous, and only the page's own canvas can encode images synchronously. */
function encodePixels({ data, isFlipped }: InternalTexture): string | null {
	if (data?.kind !== "pixels" || typeof document === "undefined") {
		return null;
	}
	const image = isFlipped ? flipRows({ ...data, isFlipped }) : data;
	const canvas = Object.assign(document.createElement("canvas"), { width: data.width, height: data.height });
	const pixels = new ImageData(new Uint8ClampedArray(image.pixels), data.width, data.height);
	canvas.getContext("2d")?.putImageData(pixels, 0, 0);
	return canvas.toDataURL("image/png");
}

/** A texture that is drawn with the browser's 2D canvas. In Node.js, where there is none, it stays empty. */
export class DynamicTexture extends BaseTexture {
	noMipmap = true;
	/** Off the enumerable fields, as all links are. */
	[canvasOf]: OffscreenCanvas | null;
	/** The PNG data URL for files, with the version of the image that it contains. */
	[encodedOf]: { url: string | null; version: number; isComing: boolean } = { url: null, version: 0, isComing: false };

	constructor(name: string, owner: TextureOwner, size: { width: number; height: number }) {
		super(owner);
		this.name = name;
		this._samplingMode = BaseTexture.BILINEAR_SAMPLINGMODE;
		this.wrapU = this.wrapV = BaseTexture.CLAMP_ADDRESSMODE;
		this.hasAlpha = true;
		// Texts are written in the fonts of the canvas's page. A game in a frame has its own.
		const page = this.getEngine()?.inputElement?.ownerDocument?.defaultView ?? globalThis;
		this[canvasOf] = page.OffscreenCanvas ? new page.OffscreenCanvas(size.width, size.height) : null;
		const internalTexture = createInternalTexture(null);
		this._setInternalTexture(internalTexture);
		this._measure(size.width, size.height);
	}

	override getClassName(): string {
		return "DynamicTexture";
	}

	/**
	 * Always ready, except while the image of a file is decoded: a scene that waits for its textures must not wait for drawings,
	 * which begin with its first frame.
	 */
	override isReady(): boolean {
		return !this[encodedOf].isComing;
	}

	private _measure(width: number, height: number): void {
		const internalTexture = this.internalTexture;
		if (internalTexture) {
			Object.assign(internalTexture, { width, height, baseWidth: width, baseHeight: height });
		}
	}

	/** Draw here, then call `update`. */
	getContext(): OffscreenCanvasRenderingContext2D | null {
		// The pixels are read after every change, which would be slow for a canvas on the GPU.
		return this[canvasOf]?.getContext("2d", { willReadFrequently: true }) ?? null;
	}

	/** Clears what was drawn. */
	scaleTo(width: number, height: number): void {
		const canvas = this[canvasOf];
		if (canvas) {
			[canvas.width, canvas.height] = [width, height];
		}
		this._measure(width, height);
	}

	/**
	 * Shows the changes of the canvas. Layers have its first row at the top in any case; meshes that the engine builds, such as a
	 * plane, only with `invertY`.
	 */
	update(invertY = false): void {
		const internalTexture = this.internalTexture;
		const context = this.getContext();
		if (!internalTexture || !context) {
			return;
		}
		const { width, height } = context.canvas;
		const { data } = context.getImageData(0, 0, width, height);
		// A copy: the canvas's own buffer would keep the page of a game in memory for as long as the renderer remembers the texture.
		const image = { width, height, pixels: new Uint8Array(data), format: "byte", isFlipped: false } as const;
		const { isFlipped, ...pixels } = invertY ? flipRows(image) : image;
		internalTexture.data = { kind: "pixels", ...pixels };
		internalTexture.isFlipped = isFlipped;
		internalTexture.isReady = true;
		internalTexture.version++;
	}

	/** The current drawing as a PNG data URL. */
	async toDataUrl(): Promise<string | null> {
		const blob = await this[canvasOf]?.convertToBlob({ type: "image/png" });
		return blob ? `data:image/png;base64,${toBase64(await blob.arrayBuffer())}` : null;
	}

	// ── Copies and files ──

	private get _isInverted(): boolean {
		return this.internalTexture?.isFlipped === true;
	}

	/** Only encoded again after changes. */
	private _encode(): string | null {
		const encoded = this[encodedOf];
		const internalTexture = this.internalTexture;
		if (internalTexture && internalTexture.version !== encoded.version) {
			Object.assign(encoded, { url: encodePixels(internalTexture), version: internalTexture.version });
		}
		return encoded.url;
	}

	/** Draws the image of a file, unless something else was drawn before it was decoded. */
	private async _paintEncoded(url: string, invertY: boolean): Promise<void> {
		const internalTexture = this.internalTexture!; // the texture is new
		const encoded = this[encodedOf];
		encoded.url = url;
		if (!this[canvasOf]) {
			return;
		}
		encoded.isComing = true;
		try {
			const bitmap = await createImageBitmap(new Blob([fromBase64(url)]));
			if (internalTexture.version === 0 && !this.isDisposed) {
				this.scaleTo(bitmap.width, bitmap.height);
				this.getContext()!.drawImage(bitmap, 0, 0); // there is a canvas
				this.update(invertY);
				encoded.version = internalTexture.version;
			}
			bitmap.close();
		} catch (error) {
			internalTexture.error = `Can't show the painted texture "${this.name}": ${GetReason(error)}`;
		}
		encoded.isComing = false;
		internalTexture.onLoadedObservable.notify(internalTexture);
		internalTexture.onLoadedObservable.clear();
	}

	override clone(): BaseTexture | null {
		const clone = new DynamicTexture(this.name, this.getScene() ?? this.getEngine(), this.getSize());
		clone._copySettings(this);
		const url = this._encode();
		if (url) {
			void clone._paintEncoded(url, this._isInverted);
		}
		return clone;
	}

	override serialize(): PlainRecord {
		const url = this._encode();
		return { ...super.serialize(), ...(url && { base64String: url }), ...(this._isInverted && { invertY: true }) };
	}

	static _FromRecord(record: PlainRecord, scene: Scene): DynamicTexture | null {
		if (typeof record.base64String !== "string") {
			return null;
		}
		const texture = new DynamicTexture(record.name ?? "", scene, { width: 1, height: 1 });
		texture._readRecord(record);
		void texture._paintEncoded(record.base64String, record.invertY === true);
		return texture;
	}
}

RegisterClass("KORVALE.DynamicTexture", DynamicTexture);
