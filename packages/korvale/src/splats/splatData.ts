// Splats as bytes, one behind the other: position and size (three floats each), colour with opacity, and rotation (four bytes
// each; a quaternion about 128, its w first).

export const bytesPerSplat = 32;

export interface SplatReader {
	readonly count: number;
	/** Six numbers a splat: position, then size. */
	readonly floats: Float32Array;
	readonly bytes: Uint8Array;
}

/** Eight floats lie side by side for each splat; the last two are bytes. */
export function readSplats(data: Uint8Array): SplatReader {
	const count = Math.floor(data.length / bytesPerSplat);
	const bytes = data.byteOffset % 4 === 0 ? data : data.slice();
	return { count, floats: new Float32Array(bytes.buffer, bytes.byteOffset, count * 8), bytes };
}

/** The covariance matrix of a splat: xx, xy, xz, yy, yz, zz. There are millions, so nothing is allocated for one. */
export function writeSpread({ floats, bytes }: SplatReader, index: number, target: Float32Array, at: number): void {
	const start = index * bytesPerSplat + 28;
	let [w, x, y, z] = [bytes[start]! - 128, bytes[start + 1]! - 128, bytes[start + 2]! - 128, bytes[start + 3]! - 128];
	const length = Math.sqrt(w * w + x * x + y * y + z * z) || 1;
	w /= length;
	x /= length;
	y /= length;
	z /= length;
	const [a, b, c] = [floats[index * 8 + 3]! ** 2, floats[index * 8 + 4]! ** 2, floats[index * 8 + 5]! ** 2];
	const [xa, xb, xc] = [1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)];
	const [ya, yb, yc] = [2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)];
	const [za, zb, zc] = [2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)];
	target[at] = xa * xa * a + xb * xb * b + xc * xc * c;
	target[at + 1] = xa * ya * a + xb * yb * b + xc * yc * c;
	target[at + 2] = xa * za * a + xb * zb * b + xc * zc * c;
	target[at + 3] = ya * ya * a + yb * yb * b + yc * yc * c;
	target[at + 4] = ya * za * a + yb * zb * b + yc * zc * c;
	target[at + 5] = za * za * a + zb * zb * b + zc * zc * c;
}
