import { bytesPerSplat } from "korvale/splats";

export interface RawSplat {
	position: readonly [number, number, number];
	sizes: readonly [number, number, number];
	/** From 0 to 1. */
	color: readonly [number, number, number];
	opacity: number;
	/** A quaternion, w first. */
	rotation: readonly [number, number, number, number];
}

export interface SplatFile {
	splats: Uint8Array;
	/** Spherical harmonics, by which colours change with the view direction: see `toHarmonicByte`. */
	harmonics: Uint8Array[] | null;
}

const byte = (value: number) => Math.min(255, Math.max(0, Math.round(value)));

/** Splat files are right-handed, with y down or z back. Turned over along y, they stand upright in the engine's world. */
export function writeSplat(target: DataView, index: number, { position, sizes, color, opacity, rotation }: RawSplat): void {
	const at = index * bytesPerSplat;
	const numbers = [position[0], -position[1], position[2], ...sizes];
	for (const [offset, value] of numbers.entries()) {
		target.setFloat32(at + offset * 4, Number.isFinite(value) ? value : 0, true);
	}
	for (const [offset, value] of [...color, opacity].entries()) {
		target.setUint8(at + 24 + offset, byte(value * 255));
	}
	const length = Math.hypot(...rotation) || 1;
	for (const [offset, value] of [rotation[0], -rotation[1], rotation[2], -rotation[3]].entries()) {
		target.setUint8(at + 28 + offset, byte((value / length) * 128 + 128));
	}
}

/** The colour without the view direction (harmonic of degree 0), as splat files store it. */
export const toColor = (value: number): number => 0.5 + 0.282_094_79 * value;

/** How many there are for the degrees that files have, beside degree 0. */
export const harmonicCounts = [0, 3, 8, 15];

/** Three bytes for each, about 128: red, green and blue. */
export const toHarmonicByte = (value: number): number => byte(value * 128 + 128);
