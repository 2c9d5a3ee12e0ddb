// Splats as bytes, one behind the other: place and size (three floats each), colour with opacity, and turn (four bytes
// each; a quaternion about 128, its w first).

export const bytesPerSplat = 32;

export interface SplatReader {
	readonly count: number;
	/** Six numbers a splat: place, then size. */
	readonly floats: Float32Array;
	readonly bytes: Uint8Array;
}

/** Eight floats lie side by side for each splat; the last two are bytes. */
export function readSplats(data: Uint8Array): SplatReader {
	const count = Math.floor(data.length / bytesPerSplat);
	const bytes = data.byteOffset % 4 === 0 ? data : data.slice();
	return { count, floats: new Float32Array(bytes.buffer, bytes.byteOffset, count * 8), bytes };
}

/** The spread of a splat in each direction: xx, xy, xz, yy, yz, zz. */
export function writeSpread({ floats, bytes }: SplatReader, index: number, target: Float32Array, at: number): void {
	const start = index * bytesPerSplat + 28;
	const turn = [0, 1, 2, 3].map((part) => (bytes[start + part]! - 128) / 128);
	const length = Math.hypot(...turn) || 1;
	const [w, x, y, z] = turn.map((value) => value / length) as [number, number, number, number];
	const sizes = [floats[index * 8 + 3]! ** 2, floats[index * 8 + 4]! ** 2, floats[index * 8 + 5]! ** 2] as const;
	const rows = [
		[1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)],
		[2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)],
		[2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)],
	] as const;
	let place = at;
	for (let row = 0; row < 3; row++) {
		for (let column = row; column < 3; column++) {
			const [a, b] = [rows[row]!, rows[column]!];
			target[place++] = a[0] * b[0] * sizes[0] + a[1] * b[1] * sizes[1] + a[2] * b[2] * sizes[2];
		}
	}
}
