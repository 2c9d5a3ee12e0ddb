// Gaussian splats in several formats: a red spot, a green one to its right, a long blue one above that leans to the right.
// Sizes and positions are in metres; as in most files of splats, y runs down and z ahead.

import { crc32, gzipSync } from "node:zlib";
import sharp from "sharp";

/**
 * The rotation has to be a unit quaternion with w as its largest part and not negative: SPZ and
 * SOG leave w out, and readers restore it from the other three.
 */
interface Spot {
	position: [x: number, y: number, z: number];
	sizes: [number, number, number];
	color: [red: number, green: number, blue: number];
	/** w first. */
	rotation: [number, number, number, number];
}

/**
 * Half of the turn, as quaternions want it: the blue spot leans by 45°, and since y runs down, the
 * minus in its rotation lifts its right end.
 */
const lean = Math.PI / 8;
export const spots: Spot[] = [
	{ position: [0, 0, 0], sizes: [0.1, 0.1, 0.1], color: [1, 0, 0], rotation: [1, 0, 0, 0] },
	{ position: [0.5, 0, 0.25], sizes: [0.1, 0.1, 0.1], color: [0, 1, 0], rotation: [1, 0, 0, 0] },
	{ position: [0, -0.75, 0], sizes: [0.2, 0.02, 0.02], color: [0, 0, 1], rotation: [Math.cos(lean), 0, 0, -Math.sin(lean)] },
];

/**
 * Has to stay below 1: PLY stores ln(opacity / (1 - opacity)), here about 3.89, which is infinite
 * at 1.
 */
const opacity = 0.98;
/** How the colours change along y, z and x: red, green and blue each. The same for all spots. */
export const harmonics = [
	[0.5, 0, -0.25],
	[0, 0.25, 0],
	[-0.5, 0, 0.75],
];
const toHarmonic = (value: number) => (value - 0.5) / 0.282_094_79;
/**
 * In the byte order of the machine, so the PLY header holds on little-endian ones only.
 */
const float = (...values: number[]) => Buffer.from(Float32Array.from(values).buffer);

export function splatsAsPly(): Buffer {
	// In the order of the values in each row below: 26 floats, 104 bytes a spot. Change both
	// together.
	const names = [
		"x",
		"y",
		"z",
		"nx",
		"ny",
		"nz",
		"f_dc_0",
		"f_dc_1",
		"f_dc_2",
		...Array.from({ length: 9 }, (_, at) => `f_rest_${at}`),
		"opacity",
		"scale_0",
		"scale_1",
		"scale_2",
		"rot_0",
		"rot_1",
		"rot_2",
		"rot_3",
	];
	const header = `ply\nformat binary_little_endian 1.0\nelement vertex ${spots.length}\n${names.map((name) => `property float ${name}\n`).join("")}end_header\n`;
	// The harmonics go colour by colour: red along y, z and x is 0.5, 0, -0.5, then green, then
	// blue. Sizes are natural logarithms.
	const rows = spots.map(({ position, sizes, color, rotation }) =>
		float(
			...position,
			0,
			0,
			0,
			...color.map(toHarmonic),
			...[0, 1, 2].flatMap((channel) => harmonics.map((colors) => colors[channel]!)),
			Math.log(opacity / (1 - opacity)),
			...sizes.map(Math.log),
			...rotation,
		),
	);
	return Buffer.concat([Buffer.from(header), ...rows]);
}

export function splatsAsSplat(): Buffer {
	// 32 bytes a spot, without harmonics. A rotation part of 1 gives 256, which would wrap to 0 in
	// a byte without the limit of 255.
	return Buffer.concat(
		spots.flatMap(({ position, sizes, color, rotation }) => [
			float(...position, ...sizes),
			Buffer.from([...color, opacity].map((value) => Math.round(value * 255))),
			Buffer.from(rotation.map((value) => Math.min(255, Math.round(value * 128 + 128)))),
		]),
	);
}

/** Here y runs up and z back. */
export function splatsAsSpz(): Buffer {
	const header = Buffer.alloc(16);
	header.writeUInt32LE(0x5053474e, 0);
	header.writeUInt32LE(2, 4);
	header.writeUInt32LE(spots.length, 8);
	header[12] = 1;
	header[13] = 12;
	// Each call makes one block with one property of all spots.
	const bytes = (read: (spot: Spot) => number[]) =>
		Buffer.from(spots.flatMap(read).map((value) => Math.min(255, Math.max(0, Math.round(value)))));
	const positions = Buffer.concat(
		spots.flatMap(({ position: [x, y, z] }) =>
			[x, -y, -z].map((value) => {
				// Fixed point with 12 bits for the fraction, as header[13] says: 0.75 becomes
				// 3072. The low three bytes reach just under 2048 metres either way.
				const packed = Buffer.alloc(4);
				packed.writeInt32LE(Math.round(value * 4096));
				return packed.subarray(0, 3);
			}),
		),
	);
	// The order of the blocks is fixed. Harmonics go axis by axis here, red, green and blue
	// together, and those along y and z change sign with the axes: 0.5 along y becomes 64.
	return gzipSync(
		Buffer.concat([
			header,
			positions,
			bytes(() => [opacity * 255]),
			bytes(({ color }) => color.map((value) => (toHarmonic(value) * 0.15 + 0.5) * 255)),
			bytes(({ sizes }) => sizes.map((value) => (Math.log(value) + 10) * 16)),
			bytes(({ rotation: [, x, y, z] }) => [x, -y, -z].map((value) => (value + 1) * 127.5)),
			bytes(() => harmonics.flatMap((colors, axis) => colors.map((value) => (axis === 2 ? value : -value) * 128 + 128))),
		]),
	);
}

/** An archive without compression, as the format has it: its images are small already. */
function zip(files: Record<string, Buffer>): Buffer {
	const parts: Buffer[] = [];
	const directory: Buffer[] = [];
	let start = 0;
	for (const [name, content] of Object.entries(files)) {
		// Packed and unpacked size are the same, as nothing is compressed.
		const sizes = Buffer.from(Uint32Array.of(crc32(content), content.length, content.length).buffer);
		const names = Buffer.from(Uint16Array.of(name.length, 0).buffer);
		const common = Buffer.concat([Buffer.alloc(8), sizes, names]);
		const header = Buffer.concat([Buffer.from([0x50, 0x4b, 3, 4, 20, 0]), common, Buffer.from(name)]);
		const place = Buffer.alloc(14);
		place.writeUInt32LE(start, 10);
		directory.push(Buffer.concat([Buffer.from([0x50, 0x4b, 1, 2, 20, 0, 20, 0]), common, place, Buffer.from(name)]));
		parts.push(header, content);
		start += header.length + content.length;
	}
	// By now start is the length of all files with their headers, which is where the directory
	// begins.
	const end = Buffer.alloc(22);
	end.writeUInt32LE(0x06054b50, 0);
	end.writeUInt16LE(directory.length, 8);
	end.writeUInt16LE(directory.length, 10);
	end.writeUInt32LE(Buffer.concat(directory).length, 12);
	end.writeUInt32LE(start, 16);
	return Buffer.concat([...parts, ...directory, end]);
}

export async function splatsAsSog(): Promise<Buffer> {
	const encode = (read: (spot: Spot) => number[]) =>
		sharp(Buffer.from(spots.flatMap(read).map(Math.round)), { raw: { width: spots.length, height: 1, channels: 4 } })
			.webp({ lossless: true })
			.toBuffer();
	const shorten = (value: number) => Math.sign(value) * Math.log(Math.abs(value) + 1);
	// 0.5 becomes 46054, split into low byte 230 and high byte 179 for the two images of means.
	// The range from -1 to 1 is one of shortened values, so positions may reach about 1.71 metres.
	const place = (value: number) => Math.round(((shorten(value) + 1) / 2) * 65_535);
	const sizes = [...new Set(spots.flatMap((spot) => spot.sizes))].map(Math.log);
	// Two entries, so a colour part of 0 or 1 is its own index in sh0.webp. Spots with other
	// colours would need more entries.
	const colors = [0, 1].map(toHarmonic);
	const meta = {
		version: 2,
		count: spots.length,
		means: { mins: [-1, -1, -1], maxs: [1, 1, 1], files: ["means_l.webp", "means_u.webp"] },
		scales: { codebook: sizes, files: ["scales.webp"] },
		quats: { files: ["quats.webp"] },
		sh0: { codebook: colors, files: ["sh0.webp"] },
	};
	return zip({
		"meta.json": Buffer.from(JSON.stringify(meta)),
		"means_l.webp": await encode((spot) => [...spot.position.map((value) => place(value) & 255), 255]),
		"means_u.webp": await encode((spot) => [...spot.position.map((value) => place(value) >> 8), 255]),
		"scales.webp": await encode((spot) => [...spot.sizes.map((value) => sizes.indexOf(Math.log(value))), 255]),
		// The first part is the largest in all of them.
		"quats.webp": await encode(({ rotation: [, ...others] }) => [...others.map((value) => (value / Math.SQRT2 + 0.5) * 255), 252]),
		"sh0.webp": await encode(({ color }) => [...color, opacity * 255]),
	});
}
