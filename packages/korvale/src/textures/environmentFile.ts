// ".env" files: environment maps for light and reflections, small enough to ship with a game.
//
//     "KVLENV01"            8 bytes
//     length of the head    4 bytes, little-endian
//     head                  JSON: width, height
//     pixels                deflated; three colours that share an exponent: all reds, greens, blues, exponents,
//                           the lowest row first

import type { BaseTexture } from "./baseTexture.ts";
import { colorSteps } from "./decoding/hdr.ts";
import type { RawPixels } from "./decoding/rawPixels.ts";

const mark = "KVLENV01";
/** Added to exponents, so that they fit into a byte: as in ".hdr" files. */
const exponentBias = 136;

async function pipe(bytes: Uint8Array<ArrayBuffer>, through: CompressionStream | DecompressionStream): Promise<Uint8Array<ArrayBuffer>> {
	return new Uint8Array(await new Response(new Blob([bytes]).stream().pipeThrough(through)).arrayBuffer());
}

/**
 * The bytes of an ".env" file that shows what a loaded environment texture shows. An `imageQuality` below 1 keeps fewer
 * brightness steps, which makes the file smaller.
 */
export async function EncodeEnvironment(texture: BaseTexture, options: { imageQuality?: number } = {}): Promise<ArrayBuffer> {
	const data = texture.internalTexture?.data;
	if (data?.kind !== "panorama") {
		throw new Error(`"${texture.name}" can't become an environment file: ${texture.errorMessage ?? "it shows no loaded surroundings"}`);
	}
	const { width, height, pixels } = data;
	const count = width * height;
	const planes = new Uint8Array(count * 4);
	const step = 2 ** Math.round((1 - Math.min(1, Math.max(0, options.imageQuality ?? 1))) * 5);
	for (let index = 0; index < count; index++) {
		const [red, green, blue] = [pixels[index * 4]!, pixels[index * 4 + 1]!, pixels[index * 4 + 2]!];
		const brightest = Math.max(red, green, blue);
		if (!(brightest > 1e-32)) {
			continue;
		}
		const exponent = Math.min(255 - exponentBias, Math.floor(Math.log2(brightest)) - 7);
		const toByte = (value: number) => Math.min(255, Math.max(0, Math.round(value / 2 ** exponent / step) * step));
		planes[index] = toByte(red);
		planes[count + index] = toByte(green);
		planes[count * 2 + index] = toByte(blue);
		planes[count * 3 + index] = exponent + exponentBias;
	}
	const packed = await pipe(planes, new CompressionStream("deflate"));
	const head = new TextEncoder().encode(JSON.stringify({ width, height }));
	const file = new Uint8Array(12 + head.length + packed.length);
	file.set(new TextEncoder().encode(mark));
	new DataView(file.buffer).setUint32(8, head.length, true);
	file.set(head, 12);
	file.set(packed, 12 + head.length);
	return file.buffer;
}

export async function readEnvironment(bytes: Uint8Array<ArrayBuffer>): Promise<RawPixels> {
	if (new TextDecoder("latin1").decode(bytes.subarray(0, 8)) !== mark) {
		throw new Error("it is not an environment file");
	}
	const headLength = new DataView(bytes.buffer, bytes.byteOffset).getUint32(8, true);
	const { width, height } = JSON.parse(new TextDecoder().decode(bytes.subarray(12, 12 + headLength)));
	const planes = await pipe(bytes.subarray(12 + headLength), new DecompressionStream("deflate"));
	const count = width * height;
	if (planes.length !== count * 4) {
		throw new Error("it is damaged");
	}
	const pixels = new Float32Array(count * 4);
	for (let index = 0; index < count; index++) {
		const step = colorSteps[planes[count * 3 + index]!]!;
		pixels[index * 4] = planes[index]! * step;
		pixels[index * 4 + 1] = planes[count + index]! * step;
		pixels[index * 4 + 2] = planes[count * 2 + index]! * step;
		pixels[index * 4 + 3] = 1;
	}
	return { width, height, pixels, format: "float", isFlipped: true };
}
