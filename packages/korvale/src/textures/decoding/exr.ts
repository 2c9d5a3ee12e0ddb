/*
 * Turns the bytes of an EXR image into RGBA floats, asking the parser for floats and widening
 * images of a single channel, so that callers meet one layout.
 */
import type { RawPixels } from "./rawPixels.ts";

/** Loads its reader on first use: few projects have such images. */
export async function readExr(bytes: Uint8Array<ArrayBuffer>): Promise<RawPixels> {
	const { default: parseExr } = await import("#exr");
	const floatType = 1015;
	// The copy gives the parser a buffer that begins with the file, even if `bytes` is a view into
	// a larger one.
	const { width, height, data, format } = parseExr(bytes.slice().buffer, floatType);
	const redFormat = 1028;
	const pixels = format === redFormat ? spreadGrey(data as Float32Array) : (data as Float32Array); // as asked for
	return { width, height, pixels, format: "float", isFlipped: true };
}

function spreadGrey(values: Float32Array): Float32Array {
	const pixels = new Float32Array(values.length * 4);
	for (let index = 0; index < values.length; index++) {
		pixels.fill(values[index]!, index * 4, index * 4 + 3);
		pixels[index * 4 + 3] = 1;
	}
	return pixels;
}
