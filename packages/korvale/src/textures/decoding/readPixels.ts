import type { InternalTexture } from "../internalTexture.ts";
import { flipRows } from "./rawPixels.ts";

export function readBitmapPixels(bitmap: ImageBitmap): Uint8Array {
	const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
	const context = canvas.getContext("2d", { willReadFrequently: true })!; // a new canvas has one
	context.drawImage(bitmap, 0, 0);
	return new Uint8Array(context.getImageData(0, 0, bitmap.width, bitmap.height).data.buffer);
}

/** RGBA with the top row first; null for compressed textures, and where there is nothing. */
export function readTexturePixels(internalTexture: InternalTexture): ArrayBufferView | null {
	const { data, width, height, isFlipped } = internalTexture;
	if (!data || data.kind === "compressed" || data.kind === "ktx2") {
		return null;
	}
	if (data.kind === "lookup") {
		return data.pixels;
	}
	const pixels = data.kind === "image" ? readBitmapPixels(data.bitmap) : data.pixels;
	return isFlipped ? flipRows({ width, height, pixels, format: "byte", isFlipped }).pixels : pixels;
}
