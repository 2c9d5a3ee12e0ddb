/*
 * Unpacks a gzipped splat file in which each property has a block of its own: all positions, then
 * all opacities, colours, sizes and rotations, with optional harmonics last. The header decides
 * the layout, the blocks are checked against the length, and then the values of each splat are
 * gathered from them for `writeSplat`.
 */
import { bytesPerSplat } from "korvale/splats";
import { harmonicCounts, type SplatFile, toColor, writeSplat } from "./writeSplat.ts";

const magic = 0x5053474e;

async function unzip(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
	const stream = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("gzip"));
	return new Uint8Array(await new Response(stream).arrayBuffer());
}

/** The largest part of the quaternion is left out; ten bits stand for each of the others. */
function unpackRotation(packed: number): [number, number, number, number] {
	const rotation: [number, number, number, number] = [0, 0, 0, 0];
	// The top two bits tell which part is left out, in the order x, y, z, w.
	const largest = packed >>> 30;
	let [rest, sum] = [packed, 0];
	for (let part = 3; part >= 0; part--) {
		if (part !== largest) {
			// Nine bits of size and one of sign. No part but the largest can exceed √½, so the
			// range ends there.
			const size = ((rest & 511) / 511) * Math.SQRT1_2;
			rotation[part] = rest & 512 ? -size : size;
			sum += size * size;
			rest >>>= 10;
		}
	}
	// A unit quaternion gives the missing part: if the others are 0, it is 1. Rounding can push
	// the sum above 1, hence the `max`.
	rotation[largest] = Math.sqrt(Math.max(0, 1 - sum));
	return rotation;
}

/** Splats packed into few bits. */
export async function readSpz(packed: Uint8Array<ArrayBuffer>): Promise<SplatFile> {
	const bytes = await unzip(packed).catch(() => {
		throw new Error("it is damaged");
	});
	const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
	// The length is tested first, since reading beyond the end would throw a RangeError instead of
	// the message below.
	const version = bytes.length >= 16 && data.getUint32(0, true) === magic ? data.getUint32(4, true) : 0;
	if (version !== 2 && version !== 3) {
		throw new Error("it is not a supported splat file");
	}
	const count = data.getUint32(8, true);
	const unit = 1 / 2 ** data.getUint8(13);
	const rotationSize = version === 3 ? 4 : 3;
	// Bytes per splat before each block, behind a header of 16: for 100 splats they start at 16,
	// 916, 1016, 1316 and 1616.
	const [positions, opacities, colors, sizes, rotations] = [0, 9, 10, 13, 16].map((offset) => 16 + offset * count) as [
		number,
		number,
		number,
		number,
		number,
	];
	if (rotations + rotationSize * count > bytes.length) {
		throw new Error("it is cut off");
	}
	const three = (read: (axis: number) => number) => [read(0), read(1), read(2)] as const;
	const splats = new Uint8Array(count * bytesPerSplat);
	const target = new DataView(splats.buffer);
	for (let index = 0; index < count; index++) {
		const rotationAt = rotations + index * rotationSize;
		let rotation: readonly [number, number, number, number];
		if (version === 3) {
			rotation = unpackRotation(data.getUint32(rotationAt, true));
		} else {
			// Older rotations store x, y and z only; w follows from the unit length and is never
			// negative.
			const [x, y, z] = three((axis) => bytes[rotationAt + axis]! / 127.5 - 1);
			rotation = [x, y, z, Math.sqrt(Math.max(0, 1 - x * x - y * y - z * z))];
		}
		writeSplat(target, index, {
			position: three((axis) => {
				const at = positions + index * 9 + axis * 3;
				// Shifting up and back down by 8 extends the sign of the 24-bit number: 0xffffff
				// becomes -1, then is scaled by `unit`.
				return (((bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16)) << 8) >> 8) * unit;
			}),
			sizes: three((axis) => Math.exp(bytes[sizes + index * 3 + axis]! / 16 - 10)),
			color: three((channel) => toColor((bytes[colors + index * 3 + channel]! / 255 - 0.5) / 0.15)),
			opacity: bytes[opacities + index]! / 255,
			rotation: [rotation[3], rotation[0], rotation[1], rotation[2]],
		});
	}
	const harmonics = rotations + rotationSize * count;
	const length = (harmonicCounts[data.getUint8(12)] ?? 0) * 3 * count;
	// Harmonics that are cut off are dropped, and the splats are still returned.
	return { splats, harmonics: length > 0 && harmonics + length <= bytes.length ? [bytes.slice(harmonics, harmonics + length)] : null };
}
