import type { TextureData } from "../../textures/internalTexture.ts";

type Panorama = Extract<TextureData, { kind: "panorama" }>;

/** Parts in which the brightness of an environment map is measured. */
const [columns, rows] = [64, 32];

/** How bright each part of a panorama is, weighted by how much of the sky it covers. The lowest row comes first. */
export function measureBrightness({ width, height, pixels }: Panorama): Float64Array {
	const brightness = new Float64Array(columns * rows);
	for (let y = 0; y < height; y++) {
		const row = Math.floor((y / height) * rows) * columns;
		const share = Math.sin(((y + 0.5) / height) * Math.PI);
		for (let x = 0; x < width; x++) {
			const at = (y * width + x) * 4;
			brightness[row + Math.floor((x / width) * columns)]! +=
				(pixels[at]! * 0.2126 + pixels[at + 1]! * 0.7152 + pixels[at + 2]! * 0.0722) * share;
		}
	}
	return brightness;
}

/**
 * Importance sampling: directions from which equal parts of the light come, as x, y, z one after the other, so that many of
 * them point to what is bright. `rotation`: by how many radians the environment is rotated.
 */
export function findBrightDirections(brightness: Float64Array, count: number, rotation: number, isMirrored: boolean): Float32Array {
	const result = new Float32Array(count * 3);
	const total = brightness.reduce((sum, value) => sum + value, 0);
	const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
	let [part, passed] = [0, 0];
	for (let index = 0; index < count; index++) {
		const wanted = ((index + 0.5) / count) * total;
		while (part < brightness.length - 1 && passed + brightness[part]! <= wanted) {
			passed += brightness[part]!;
			part++;
		}
		// Spread over the part, when it gives several: a sun has a size.
		const across = (Math.floor(part % columns) + ((index * 0.618034) % 1)) / columns;
		const up = (Math.floor(part / columns) + ((index * 0.754878) % 1)) / rows;
		const around = (across - 0.5) * 2 * Math.PI;
		const height = -Math.cos(up * Math.PI);
		const flat = Math.sqrt(Math.max(0, 1 - height * height));
		const [x, z] = [Math.cos(around) * flat, Math.sin(around) * flat * (isMirrored ? -1 : 1)];
		result.set([x * cos - z * sin, height, z * cos + x * sin], index * 3);
	}
	return result;
}
