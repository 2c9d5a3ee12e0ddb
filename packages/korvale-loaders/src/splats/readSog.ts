import type { PlainRecord } from "korvale";
import { bytesPerSplat } from "korvale/splats";
import { unzip } from "./unzip.ts";
import { harmonicCounts, type SplatFile, toColor, toHarmonicByte, writeSplat } from "./writeSplat.ts";

interface DecodedImage {
	width: number;
	/** Four bytes a pixel. */
	bytes: Uint8Array;
}

// Newer than the compiler's own list of what browsers have.
type ImageDecoderClass = new (
	options: object,
) => {
	decode(): Promise<{
		image: { codedWidth: number; codedHeight: number; copyTo(target: Uint8Array, options: object): Promise<unknown>; close(): void };
	}>;
	close(): void;
};

/** The images hold plain data: no premultiplied alpha, no colour conversion. */
async function decode(data: Uint8Array<ArrayBuffer>): Promise<DecodedImage> {
	const { ImageDecoder } = globalThis as unknown as { ImageDecoder?: ImageDecoderClass };
	if (!ImageDecoder) {
		throw new Error("its images can't be read here");
	}
	const decoder = new ImageDecoder({ data, type: "image/webp", premultiplyAlpha: "none", colorSpaceConversion: "none" });
	try {
		const { image } = await decoder.decode();
		const bytes = new Uint8Array(image.codedWidth * image.codedHeight * 4);
		await image.copyTo(bytes, { format: "RGBA" });
		const width = image.codedWidth;
		image.close();
		return { width, bytes };
	} finally {
		decoder.close();
	}
}

/** Bytes stand for numbers of a list, or in older files for a share between two. */
function toNumber({ codebook, mins, maxs }: PlainRecord, byte: number, channel: number): number {
	if (codebook) {
		return codebook[byte];
	}
	const [low, high] = [mins, maxs].map((ends) => (Array.isArray(ends) ? ends[channel] : ends));
	return low + ((high - low) * byte) / 255;
}

const lengthen = (value: number) => Math.sign(value) * (Math.exp(Math.abs(value)) - 1);

/** The largest part of the quaternion is left out; the last byte says which it is. */
function readRotation(bytes: Uint8Array, at: number): [w: number, x: number, y: number, z: number] {
	const parts = [0, 1, 2].map((channel) => (bytes[at + channel]! / 255 - 0.5) * Math.SQRT2);
	const largest = Math.sqrt(Math.max(0, 1 - parts.reduce((sum, part) => sum + part * part, 0)));
	parts.splice(Math.min(3, Math.max(0, bytes[at + 3]! - 252)), 0, largest);
	return parts as [number, number, number, number]; // three and the one put in
}

/** How spherical harmonics change when their world is rotated by 180° about x. */
const turned = [-1, -1, 1, -1, 1, 1, -1, 1, -1, 1, -1, -1, 1, -1, 1];

/** Splats whose data lie in images, all in one archive. */
export async function readSog(archive: Uint8Array<ArrayBuffer>): Promise<SplatFile> {
	const files = await unzip(archive);
	const description = files.get("meta.json");
	const meta: PlainRecord | null = description ? JSON.parse(new TextDecoder().decode(description)) : null;
	const count = meta?.count ?? meta?.means?.shape?.[0];
	if (!meta || !(count > 0)) {
		throw new Error("it contains no splats");
	}
	const load = async (name: string) => {
		const file = files.get(name);
		if (!file) {
			throw new Error(`"${name}" is missing in it`);
		}
		return decode(file);
	};
	const { means, scales, quats, sh0, shN } = meta;
	const names: string[] = [...means.files, ...scales.files, ...quats.files, ...sh0.files];
	const [low, high, sizes, rotations, colors] = (await Promise.all(names.map(load))) as [
		DecodedImage,
		DecodedImage,
		DecodedImage,
		DecodedImage,
		DecodedImage,
	];
	if (Math.min(...[low, high, sizes, rotations, colors].map(({ bytes }) => bytes.length)) < count * 4) {
		throw new Error("its images are too small");
	}
	const three = (read: (channel: number) => number) => [read(0), read(1), read(2)] as const;
	const splats = new Uint8Array(count * bytesPerSplat);
	const target = new DataView(splats.buffer);
	for (let index = 0, at = 0; index < count; index++, at += 4) {
		const [x, y, z] = three((axis) => {
			const share = ((high.bytes[at + axis]! << 8) | low.bytes[at + axis]!) / 65_535;
			return lengthen(means.mins[axis] + (means.maxs[axis] - means.mins[axis]) * share);
		});
		const [w, i, j, k] = readRotation(rotations.bytes, at);
		const alpha = colors.bytes[at + 3]!;
		writeSplat(target, index, {
			// All viewers of this format rotate it about x by 180°.
			position: [x, -y, -z],
			sizes: three((axis) => Math.exp(toNumber(scales, sizes.bytes[at + axis]!, axis))),
			color: three((channel) => toColor(toNumber(sh0, colors.bytes[at + channel]!, channel))),
			opacity: sh0.codebook ? alpha / 255 : 1 / (1 + Math.exp(-toNumber(sh0, alpha, 3))),
			rotation: [w, i, -j, -k],
		});
	}
	return { splats, harmonics: shN ? [await readHarmonics(shN, count, load)] : null };
}

/** Splats that look alike share their harmonics, which stand in rows of 64. */
async function readHarmonics(record: PlainRecord, count: number, load: (name: string) => Promise<DecodedImage>): Promise<Uint8Array> {
	const [centers, labels] = (await Promise.all((record.files as string[]).map(load))) as [DecodedImage, DecodedImage];
	const length = harmonicCounts.findLast((number) => number > 0 && number * 64 <= centers.width) ?? 0;
	const harmonics = new Uint8Array(count * length * 3);
	for (let index = 0, target = 0; index < count; index++) {
		const label = labels.bytes[index * 4]! | (labels.bytes[index * 4 + 1]! << 8);
		const start = (label >> 6) * centers.width + (label & 63) * length;
		for (let number = 0; number < length; number++) {
			for (let channel = 0; channel < 3; channel++) {
				const value = toNumber(record, centers.bytes[(start + number) * 4 + channel] ?? 0, channel);
				harmonics[target++] = toHarmonicByte(value * turned[number]!);
			}
		}
	}
	return harmonics;
}
