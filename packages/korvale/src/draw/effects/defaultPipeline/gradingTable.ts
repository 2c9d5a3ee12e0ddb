import { ClampToEdgeWrapping, Data3DTexture, DataUtils, HalfFloatType, LinearFilter, RGBAFormat } from "three/webgpu";
import { readTexturePixels } from "../../../textures/decoding/readPixels.ts";
import type { InternalTexture } from "../../../textures/internalTexture.ts";

/** A lookup table (LUT) on the GPU: a cube of colours, by red, and then by the two others of the source. */
export function makeGradingTable(internalTexture: InternalTexture): Data3DTexture | null {
	const pixels = readTexturePixels(internalTexture) as Uint8Array | Uint16Array | Float32Array | null; // all textures hold one of these
	if (!pixels) {
		return null;
	}
	const isTable = internalTexture.data?.kind === "lookup";
	// An image holds the slices of its cube side by side, or one below the other.
	const { width, height } = internalTexture;
	const size = isTable ? Math.round(Math.cbrt(pixels.length / 4)) : Math.min(width, height);
	const valueSize = pixels.BYTES_PER_ELEMENT;
	const maxValue = valueSize === 1 ? 255 : 1;
	const read = (index: number) => (valueSize === 2 ? DataUtils.fromHalfFloat(pixels[index]!) : pixels[index]! / maxValue);
	const numbers = new Uint16Array(size ** 3 * 4);
	for (let slice = 0; slice < size; slice++) {
		for (let line = 0; line < size; line++) {
			for (let red = 0; red < size; red++) {
				// Slices of a ".3dl" table are read by green, as those of images are from the start.
				const source = isTable
					? (line * size + slice) * size + red
					: width >= height
						? line * width + Math.min(slice, Math.floor(width / size) - 1) * size + red
						: (Math.min(slice, Math.floor(height / size) - 1) * size + line) * width + red;
				const target = ((slice * size + line) * size + red) * 4;
				for (let part = 0; part < 4; part++) {
					numbers[target + part] = DataUtils.toHalfFloat(read(source * 4 + part));
				}
			}
		}
	}
	return fromNumbers(numbers, size);
}

function fromNumbers(numbers: Uint16Array, size: number): Data3DTexture {
	const table = new Data3DTexture(numbers, size, size, size);
	table.format = RGBAFormat;
	table.type = HalfFloatType;
	table.minFilter = table.magFilter = LinearFilter;
	table.wrapS = table.wrapT = table.wrapR = ClampToEdgeWrapping;
	table.unpackAlignment = 1;
	table.needsUpdate = true;
	return table;
}

/** Stands in for a lookup table until there is one. */
export const noTable = fromNumbers(new Uint16Array(2 ** 3 * 4), 2);
