/** Numbers along X, Y and Z. The template compares and shrinks them axis by axis. */
export type Triple = [x: number, y: number, z: number];

export const axes = [0, 1, 2] as const;

export const subtract = (a: Triple, b: Triple): Triple => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const add = (a: Triple, b: Triple, factor = 1): Triple => [a[0] + b[0] * factor, a[1] + b[1] * factor, a[2] + b[2] * factor];
export const scale = (a: Triple, factor: number): Triple => [a[0] * factor, a[1] * factor, a[2] * factor];
export const dot = (a: Triple, b: Triple): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const cross = (a: Triple, b: Triple): Triple => [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]];

/** Vectors of length 0 stay the same. */
export function normalize(a: Triple): Triple {
	const length = Math.sqrt(dot(a, a));
	return length > 0 ? scale(a, 1 / length) : a;
}
