import type { Brush, PaintValue } from "korvale";

/** Soft irregular values with finer and finer detail. */
export const cloud = (brush: Brush, at: PaintValue): PaintValue =>
	brush
		.noise(at)
		.mul(0.5)
		.add(brush.noise(at.mul(2.1)).mul(0.3), brush.noise(at.mul(4.3)).mul(0.2))
		.toVar();
