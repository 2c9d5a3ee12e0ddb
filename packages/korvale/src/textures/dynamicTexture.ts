import { fromBase64, toBase64 } from "../misc/base64.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { RegisterClass } from "../misc/registries.ts";
import type { Scene } from "../scene/index.ts";
import { BaseTexture, type TextureOwner } from "./baseTexture.ts";
import type { PictureData } from "./internalTexture.ts";
import { newPicture } from "./pictures.ts";

const canvasOf = Symbol("canvas");
const encodedOf = Symbol("encoded");

/** A record is written at once, and only a canvas of the page encodes without a wait. */
function encodePixels(data: PictureData | null): string | null {
	if (data?.kind !== "pixels" || typeof document === "undefined") {
		return null;
	}
	const canvas = Object.assign(document.createElement("canvas"), { width: data.width, height: data.height });
	const pixels = new ImageData(new Uint8ClampedArray(data.pixels), data.width, data.height);
	canvas.getContext("2d")?.putImageData(pixels, 0, 0);
	return canvas.toDataURL("image/png");
}

/** A picture painted with the browser's two-dimensional canvas. Where there is none, as in Node.js, it stays empty. */
export class DynamicTexture extends BaseTexture {
	noMipmap = true;
	/** Off the enumerable fields, as all links are. */
	[canvasOf]: OffscreenCanvas | null;
	/** The data URL of a PNG image for files, as of a version of what is shown. */
	[encodedOf]: { url: string | null; version: number; isComing: boolean } = { url: null, version: 0, isComing: false };

	constructor(name: string, owner: TextureOwner, size: { width: number; height: number }) {
		super(owner);
		this.name = name;
		this._samplingMode = BaseTexture.BILINEAR_SAMPLINGMODE;
		this.wrapU = this.wrapV = BaseTexture.CLAMP_ADDRESSMODE;
		this.hasAlpha = true;
		this[canvasOf] = typeof OffscreenCanvas === "undefined" ? null : new OffscreenCanvas(size.width, size.height);
		const picture = newPicture(null);
		this._showPicture(picture);
		this._measure(size.width, size.height);
	}

	override getClassName(): string {
		return "DynamicTexture";
	}

	/** A scene that waits for its pictures must not wait for paint, which comes with its first frame, only for what a file holds. */
	override isReady(): boolean {
		return !this[encodedOf].isComing;
	}

	private _measure(width: number, height: number): void {
		const picture = this.internalTexture;
		if (picture) {
			Object.assign(picture, { width, height, baseWidth: width, baseHeight: height });
		}
	}

	/** Paint here, then call `update`. */
	getContext(): OffscreenCanvasRenderingContext2D | null {
		// The pixels are read after every change; a canvas on the graphics card would have to wait for them.
		return this[canvasOf]?.getContext("2d", { willReadFrequently: true }) ?? null;
	}

	/** Clears what was painted. */
	scaleTo(width: number, height: number): void {
		const canvas = this[canvasOf];
		if (canvas) {
			[canvas.width, canvas.height] = [width, height];
		}
		this._measure(width, height);
	}

	/** Shows what has been painted. */
	update(): void {
		const picture = this.internalTexture;
		const context = this.getContext();
		if (!picture || !context) {
			return;
		}
		const { width, height } = context.canvas;
		const { data } = context.getImageData(0, 0, width, height);
		picture.data = { kind: "pixels", width, height, pixels: new Uint8Array(data.buffer), format: "byte" };
		picture.isReady = true;
		picture.version++;
	}

	/** What has been painted, as the address of a PNG picture. */
	async toDataUrl(): Promise<string | null> {
		const blob = await this[canvasOf]?.convertToBlob({ type: "image/png" });
		return blob ? `data:image/png;base64,${toBase64(await blob.arrayBuffer())}` : null;
	}

	// ── Copies and files ──

	/** Encoded only when it was painted anew. */
	private _encode(): string | null {
		const encoded = this[encodedOf];
		const picture = this.internalTexture;
		if (picture && picture.version !== encoded.version) {
			Object.assign(encoded, { url: encodePixels(picture.data), version: picture.version });
		}
		return encoded.url;
	}

	/** Paints what a file holds, unless somebody has painted something else by the time it is decoded. */
	private async _paintEncoded(url: string): Promise<void> {
		const picture = this.internalTexture!; // the texture is new
		const encoded = this[encodedOf];
		encoded.url = url;
		if (!this[canvasOf]) {
			return;
		}
		encoded.isComing = true;
		try {
			const bitmap = await createImageBitmap(new Blob([fromBase64(url)]));
			if (picture.version === 0 && !this.isDisposed) {
				this.scaleTo(bitmap.width, bitmap.height);
				this.getContext()!.drawImage(bitmap, 0, 0); // there is a canvas
				this.update();
				encoded.version = picture.version;
			}
			bitmap.close();
		} catch (error) {
			picture.error = `Can't show the painted texture "${this.name}": ${error instanceof Error ? error.message : error}`;
		}
		encoded.isComing = false;
		picture.onLoadedObservable.notify(picture);
		picture.onLoadedObservable.clear();
	}

	override clone(): BaseTexture | null {
		const clone = new DynamicTexture(this.name, this.getScene() ?? this.getEngine(), this.getSize());
		clone._copySettings(this);
		const url = this._encode();
		if (url) {
			void clone._paintEncoded(url);
		}
		return clone;
	}

	override serialize(): PlainRecord {
		const url = this._encode();
		return { ...super.serialize(), ...(url && { base64String: url }) };
	}

	static _FromRecord(record: PlainRecord, scene: Scene): DynamicTexture | null {
		if (typeof record.base64String !== "string") {
			return null;
		}
		const texture = new DynamicTexture(record.name ?? "", scene, { width: 1, height: 1 });
		texture._readRecord(record);
		void texture._paintEncoded(record.base64String);
		return texture;
	}
}

RegisterClass("KORVALE.DynamicTexture", DynamicTexture);
