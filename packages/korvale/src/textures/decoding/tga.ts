/*
 * Decodes TGA files into RGBA bytes. The head tells the kind of image, the size of a pixel and
 * where the palette and the data begin; packed data is first unrolled, so that one loop serves
 * both forms. Each pixel, or the palette entry it points to, then goes through the same
 * conversion. The rows stay in the order of the file, which `isFlipped` reports.
 */
import type { RawPixels } from "./rawPixels.ts";

/** True-colour, grey and palette images, compressed or not. */
export function readTga(bytes: Uint8Array): RawPixels {
	const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
	if (bytes.length < 18) {
		throw new Error("it is cut off");
	}
	// The lower bits tell palette (1), colour (2) or grey (3), and 8 marks packed data: type 11 is
	// packed grey.
	const type = bytes[2]! & 7;
	const isPacked = (bytes[2]! & 8) !== 0;
	const width = view.getUint16(12, true);
	const height = view.getUint16(14, true);
	// In bytes; there are colours of 15 bits.
	const depth = (bytes[16]! + 7) >> 3;
	const paletteDepth = (bytes[7]! + 7) >> 3;
	const paletteStart = 18 + bytes[0]!;
	// A palette is skipped even if the image is not of the palette kind.
	const start = paletteStart + (bytes[1] === 1 ? view.getUint16(5, true) * paletteDepth : 0);
	if (!width || !height || !depth || type < 1 || type > 3) {
		throw new Error("it is not an image of a supported kind");
	}
	const indices = isPacked ? unpack(bytes, start, width * height, depth) : bytes.subarray(start, start + width * height * depth);
	// `subarray` stops at the end of the file without an error, so missing data shows only in the
	// length.
	if (indices.length < width * height * depth) {
		throw new Error("it is cut off");
	}

	const pixels = new Uint8Array(width * height * 4);
	const write = (source: Uint8Array, offset: number, size: number, target: number) => {
		// `size` is that of the source entry, which for palette images is the palette's, not the
		// index's.
		if (size === 1 || type === 3) {
			pixels.fill(source[offset]!, target, target + 3);
			pixels[target + 3] = size === 2 ? source[offset + 1]! : 255;
		} else if (size === 2) {
			const value = source[offset]! | (source[offset + 1]! << 8);
			// Stretches 5 bits to a byte: 0x7c00 has 31 in its upper five, which gives a red of
			// 255. The sixteenth bit is ignored.
			const channel = (shift: number) => Math.round((((value >> shift) & 31) * 255) / 31);
			pixels.set([channel(10), channel(5), channel(0), 255], target);
		} else {
			// Files store blue first.
			pixels.set([source[offset + 2]!, source[offset + 1]!, source[offset]!, size === 4 ? source[offset + 3]! : 255], target);
		}
	};
	for (let pixel = 0; pixel < width * height; pixel++) {
		if (type === 1) {
			const index = depth === 1 ? indices[pixel]! : indices[pixel * 2]! | (indices[pixel * 2 + 1]! << 8);
			// The palette may begin at a later number: with a first entry of 2, index 5 is found
			// at place 3.
			write(bytes, paletteStart + (index - view.getUint16(3, true)) * paletteDepth, paletteDepth, pixel * 4);
		} else {
			write(indices, pixel * depth, depth, pixel * 4);
		}
	}
	return { width, height, pixels, format: "byte", isFlipped: (bytes[17]! & 32) === 0 };
}

/** Runs of one repeated pixel, or of different ones. A file that is cut off gives less than it promises. */
function unpack(bytes: Uint8Array, start: number, count: number, depth: number): Uint8Array {
	const result = new Uint8Array(count * depth);
	let from = start;
	let to = 0;
	while (to < result.length && from < bytes.length) {
		const head = bytes[from++]!;
		// The low seven bits hold the count less one: 0x82 repeats one pixel three times, 0x02 is
		// followed by three different ones.
		const length = ((head & 127) + 1) * depth;
		if (head & 128) {
			for (let offset = 0; offset < length && to + offset < result.length; offset++) {
				result[to + offset] = bytes[from + (offset % depth)]!;
			}
			from += depth;
		} else {
			// Cut to the room that is left, since `set` throws if the source doesn't fit.
			result.set(bytes.subarray(from, from + Math.min(length, result.length - to)), to);
			from += length;
		}
		to += length;
	}
	return result.subarray(0, to);
}
