import type { Brush, PaintValue } from "korvale";

/** Soft irregular values from 0 to 1, one for each place in space. */
export function noise({ words: { vec3, mix, dot } }: Brush, at: PaintValue): PaintValue {
	const cell = at.floor().toVar();
	const inside = at.fract().toVar();
	const share = inside
		.mul(inside)
		.mul(vec3(3).sub(inside.mul(2)))
		.toVar();
	const corner = (x: number, y: number, z: number) =>
		dot(cell.add(vec3(x, y, z)), vec3(12.9, 78.2, 37.7))
			.sin()
			.mul(43758.55)
			.fract();
	const edge = (y: number, z: number) => mix(corner(0, y, z), corner(1, y, z), share.x);
	const side = (z: number) => mix(edge(0, z), edge(1, z), share.y);
	return mix(side(0), side(1), share.z).toVar();
}

/** The same with finer and finer detail. */
export const cloud = (brush: Brush, at: PaintValue): PaintValue =>
	noise(brush, at)
		.mul(0.5)
		.add(noise(brush, at.mul(2.1)).mul(0.3), noise(brush, at.mul(4.3)).mul(0.2))
		.toVar();
