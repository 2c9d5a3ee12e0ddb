import { toBase64 } from "../misc/base64.ts";
import { RegisterClass } from "../misc/registries.ts";
import { BaseTexture, type TextureOwner } from "./baseTexture.ts";
import { newPicture } from "./pictures.ts";

const canvasOf = Symbol("canvas");

/** A picture painted with the browser's two-dimensional canvas. Where there is none, as in Node.js, it stays empty. */
export class DynamicTexture extends BaseTexture {
	noMipmap = true;
	/** Off the enumerable fields, as all links are. */
	[canvasOf]: OffscreenCanvas | null;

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

	/** Nothing is loaded: a scene that waits for its pictures must not wait for paint, which comes with its first frame. */
	override isReady(): boolean {
		return true;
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
}

RegisterClass("KORVALE.DynamicTexture", DynamicTexture);
