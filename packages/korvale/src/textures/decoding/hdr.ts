import type { RawPixels } from "./rawPixels.ts";

/** By exponent, in the byte that colours share: what one step of a colour is worth. */
export const colorSteps = Float32Array.from({ length: 256 }, (_, exponent) => (exponent === 0 ? 0 : 2 ** (exponent - 136)));

/**
 * A ".hdr" image (RGBE): three colours that share an exponent. With `maxWidth`, blocks of pixels are averaged until it is no wider than
 * twice that, while it is read: the finest ones wouldn't fit into the memory as a whole.
 */
export function readHdr(bytes: Uint8Array, maxWidth = Number.POSITIVE_INFINITY): RawPixels {
	const head = readHead(bytes);
	const factor = Math.max(1, Math.floor(head.width / maxWidth));
	const [width, height] = [Math.floor(head.width / factor), Math.floor(head.height / factor)];
	const pixels = new Float32Array(width * height * 4);
	const row = new Uint8Array(head.width * 4);
	const share = 1 / (factor * factor);
	let offset = head.start;
	for (let y = 0; y < height * factor; y++) {
		offset = readRow(bytes, offset, head.width, row);
		const start = Math.floor(y / factor) * width * 4;
		for (let x = 0; x < width * factor; x++) {
			const step = colorSteps[row[head.width * 3 + x]!]! * share;
			const target = start + Math.floor(x / factor) * 4;
			pixels[target]! += row[x]! * step;
			pixels[target + 1]! += row[head.width + x]! * step;
			pixels[target + 2]! += row[head.width * 2 + x]! * step;
			pixels[target + 3]! += share;
		}
	}
	return { width, height, pixels, format: "float", isFlipped: false };
}

function readHead(bytes: Uint8Array): { width: number; height: number; start: number } {
	const text = new TextDecoder("latin1").decode(bytes.subarray(0, 4096));
	const size = /\n\n-Y (\d+) \+X (\d+)\n/.exec(text);
	if (!text.startsWith("#?") || !size) {
		throw new Error("it is not an image in the expected format");
	}
	return { height: Number(size[1]), width: Number(size[2]), start: size.index + size[0].length };
}

/** All reds of the row, then all greens, blues and exponents. Returns where the next row begins. */
function readRow(bytes: Uint8Array, start: number, width: number, row: Uint8Array): number {
	let offset = start;
	const isPacked = bytes[offset] === 2 && bytes[offset + 1] === 2 && (bytes[offset + 2]! << 8) + bytes[offset + 3]! === width;
	if (!isPacked) {
		if (offset + width * 4 > bytes.length) {
			throw new Error("it is cut off");
		}
		for (let x = 0; x < width; x++) {
			for (let channel = 0; channel < 4; channel++) {
				row[channel * width + x] = bytes[offset++]!;
			}
		}
		return offset;
	}
	offset += 4;
	for (let to = 0; to < width * 4; ) {
		if (offset + 1 >= bytes.length) {
			throw new Error("it is cut off");
		}
		const count = bytes[offset++]!;
		if (count > 128) {
			row.fill(bytes[offset++]!, to, to + count - 128);
			to += count - 128;
		} else {
			if (count === 0) {
				throw new Error("it is damaged");
			}
			row.set(bytes.subarray(offset, offset + Math.min(count, width * 4 - to)), to);
			offset += count;
			to += count;
		}
	}
	return offset;
}
