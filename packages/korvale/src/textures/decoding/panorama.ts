/*
 * Brings each kind of surrounding image into one form: linear RGBA floats with the lowest row
 * first. Environment files already have it and pass straight through. Other files are read by
 * their format, averaged down to suit the wanted face size, and flipped if their highest row comes
 * first. Plain images take the way through the general decoder and a canvas, and are made linear
 * after that.
 */
import { readEnvironment } from "../environmentFile.ts";
import type { DecodedImage } from "./decodeImage.ts";
import { decodeImage } from "./decodeImage.ts";
import { readExr } from "./exr.ts";
import { readHdr } from "./hdr.ts";
import { flipRows, type RawPixels } from "./rawPixels.ts";
import { readBitmapPixels } from "./readPixels.ts";

/** A file that shows all directions. Panoramas finer than faces of `faceSize` pixels are made smaller. */
export async function decodePanorama(bytes: Uint8Array<ArrayBuffer>, extension: string, faceSize: number): Promise<DecodedImage> {
	if (extension === ".env") {
		return fromPanorama(await readEnvironment(bytes));
	}
	const source =
		extension === ".hdr"
			? readHdr(bytes, faceSize * 4)
			: extension === ".exr"
				? await readExr(bytes)
				: await readPlainImage(bytes, extension);
	// A panorama spans 360° and a face 90°, hence four faces. An ".hdr" file was already reduced
	// while it was read, so it comes back from here as it is.
	const shrunk = shrink(source, faceSize * 4);
	return fromPanorama(shrunk.isFlipped ? shrunk : flipRows(shrunk));
}

function fromPanorama(image: RawPixels): DecodedImage {
	const { width, height, pixels } = image;
	return { width, height, isFlipped: true, data: { kind: "panorama", width, height, pixels: pixels as Float32Array } }; // readers give floats
}

async function readPlainImage(bytes: Uint8Array<ArrayBuffer>, extension: string): Promise<RawPixels> {
	const { data, width, height, isFlipped } = await decodeImage(bytes, extension, { invertY: true });
	// Formats that `decodeImage` reads itself, such as ".tga", end here too, as does a platform
	// without a decoder, where `data` is null.
	if (data?.kind !== "image") {
		throw new Error("images of this kind can't surround a scene");
	}
	const shown = readBitmapPixels(data.bitmap);
	// This function is the bitmap's only owner, and its pixels have been copied by now.
	data.bitmap.close();
	// From sRGB values back to linear ones.
	const toLinear = Float32Array.from({ length: 256 }, (_, value) => (value / 255) ** 2.2);
	// Every fourth value is alpha, which becomes 1 whatever the image had.
	const pixels = Float32Array.from(shown, (value, index) => (index % 4 === 3 ? 1 : toLinear[value]!));
	return { width, height, pixels, format: "float", isFlipped };
}

/** Averages whole blocks of pixels until the image is no wider than twice `width`. */
function shrink(image: RawPixels, width: number): RawPixels {
	// For a `width` of 1024, an image 5000 wide gives 4 and becomes 1250 wide; one of 2047 gives 1
	// and is returned itself, not copied. Columns and rows that don't fill a whole block are
	// dropped.
	const factor = Math.floor(image.width / width);
	if (factor < 2) {
		return image;
	}
	const [toWidth, toHeight] = [Math.floor(image.width / factor), Math.floor(image.height / factor)];
	const source = image.pixels;
	const pixels = new Float32Array(toWidth * toHeight * 4);
	const share = 1 / (factor * factor);
	for (let y = 0; y < toHeight * factor; y++) {
		const toRow = Math.floor(y / factor) * toWidth * 4;
		const fromRow = y * image.width * 4;
		for (let x = 0; x < toWidth * factor; x++) {
			const from = fromRow + x * 4;
			const to = toRow + Math.floor(x / factor) * 4;
			pixels[to]! += source[from]! * share;
			pixels[to + 1]! += source[from + 1]! * share;
			pixels[to + 2]! += source[from + 2]! * share;
			pixels[to + 3]! += share;
		}
	}
	return { ...image, width: toWidth, height: toHeight, pixels };
}
