// From a file's bytes to an image. One row for each format that the platform doesn't decode by itself.

import type { TextureData } from "../internalTexture.ts";
import type { TextureLoadOptions } from "../options.ts";
import { readColorTable } from "./colorTable.ts";
import { readExr } from "./exr.ts";
import { readImageSize } from "./imageSize.ts";
import { readKtx, readKtx2Head } from "./ktx.ts";
import { flipRows, type RawPixels } from "./rawPixels.ts";
import { readTga } from "./tga.ts";

/**
 * `isFlipped` is true where the first row is the lowest. `data` is null where just the size could
 * be read.
 */
export interface DecodedImage {
	width: number;
	height: number;
	isFlipped: boolean;
	data: TextureData | null;
}

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * Keys are extensions in lower case with their dot, and a row here goes before the platform's own
 * decoder. Only ".tga" and ".exr" heed `invertY`; the others keep the order of their file, so
 * callers have to go by `isFlipped` of the result.
 */
const readers: Record<string, (bytes: Bytes, invertY: boolean) => DecodedImage | Promise<DecodedImage>> = {
	".tga": (bytes, invertY) => fromPixels(readTga(bytes), invertY),
	".exr": async (bytes, invertY) => fromPixels(await readExr(bytes), invertY),
	".ktx": (bytes) => {
		const { glFormat, mipmaps } = readKtx(bytes);
		const { width, height } = mipmaps[0]!; // a file without a image was refused
		return { width, height, isFlipped: true, data: { kind: "compressed", glFormat, mipmaps } };
	},
	".ktx2": (bytes) => ({ ...readKtx2Head(bytes), data: { kind: "ktx2", bytes: bytes.slice().buffer } }),
	".3dl": (bytes) => {
		const table = readColorTable(new TextDecoder().decode(bytes));
		// The table is a cube and both sizes give its edge: 17 grid steps give 17 × 17 here, with
		// 17³ = 4913 points in `pixels`.
		return { width: table.size, height: table.size, isFlipped: false, data: { kind: "lookup", ...table } };
	},
};

function fromPixels(image: RawPixels, invertY: boolean): DecodedImage {
	const { width, height } = image;
	// Rows are copied only if their order differs from the wanted one. `isFlipped` is taken out
	// because it belongs to the image, not to its `data`.
	const { isFlipped, ...turned } = image.isFlipped === invertY ? image : flipRows(image);
	return { width, height, isFlipped, data: { kind: "pixels", ...turned } };
}

const mimeTypes: Record<string, string> = {
	".png": "image/png",
	".jpg": "image/jpeg",
	".jpeg": "image/jpeg",
	".webp": "image/webp",
	".bmp": "image/bmp",
	".gif": "image/gif",
	".svg": "image/svg+xml",
	".avif": "image/avif",
};

/** Browsers hold no more than two gigabytes of an image. */
const maxPixels = 2 ** 29;

/** `extension` names the format where the bytes themselves don't. */
export async function decodeImage(bytes: Bytes, extension: string, options: TextureLoadOptions): Promise<DecodedImage> {
	const invertY = options.invertY ?? true;
	const read = readers[extension];
	if (read) {
		return read(bytes, invertY);
	}
	if (typeof createImageBitmap === "undefined") {
		// Without a decoder, as in Node.js, the head of the file still gives the size, so that
		// code which measures textures works there too.
		const size = readImageSize(bytes);
		if (!size) {
			throw new Error("it is not an image in a supported format");
		}
		return { ...size, isFlipped: invertY, data: null };
	}
	const blob = new Blob([bytes], { type: options.mimeType ?? mimeTypes[extension] ?? "" });
	let bitmap: ImageBitmap;
	try {
		bitmap = await createImageBitmap(blob, {
			imageOrientation: invertY ? "flipY" : "from-image",
			premultiplyAlpha: "none",
			colorSpaceConversion: "none",
		});
	} catch {
		// The head is read only after a failure, to tell an image that is too large from a damaged
		// one. An unknown head counts as 0 × 0 and so as damaged. 32768 × 16384 is exactly the
		// limit and not yet too large.
		const { width, height } = readImageSize(bytes) ?? { width: 0, height: 0 };
		const isTooLarge = width * height > maxPixels;
		throw new Error(isTooLarge ? `its ${width} × ${height} pixels are more than can be shown` : "it is not an image, or damaged");
	}
	// The bitmap is handed over open: whoever takes it has to close it.
	return { width: bitmap.width, height: bitmap.height, isFlipped: invertY, data: { kind: "image", bitmap } };
}
