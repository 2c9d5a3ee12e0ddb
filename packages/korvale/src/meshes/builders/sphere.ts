import type { VertexData } from "../vertexData.ts";
import { buildLathe, countOf, type OutlinePoint, orient } from "./surface.ts";

export interface SphereOptions {
	diameter?: number;
	/** Rows from pole to pole; twice as many around. */
	segments?: number;
	sideOrientation?: number;
}

export function CreateSphereVertexData(options: SphereOptions = {}): VertexData {
	const radius = (options.diameter ?? 1) / 2;
	const rows = countOf(options.segments, 32, 2);
	return orient(buildLathe(arc(0, radius, -Math.PI / 2, Math.PI / 2, rows, 0, 1), rows * 2), options.sideOrientation);
}

/** Points on a circle about (0, `centerY`), from one angle to another, counted from the level upwards. */
export function arc(centerY: number, radius: number, from: number, to: number, steps: number, fromV: number, toV: number): OutlinePoint[] {
	return Array.from({ length: steps + 1 }, (_, step) => {
		const angle = from + ((to - from) * step) / steps;
		// The poles lie exactly on the axis.
		const cosine = Math.abs(Math.abs(angle) - Math.PI / 2) < 1e-9 ? 0 : Math.cos(angle);
		const sine = Math.sin(angle);
		return {
			radius: radius * cosine,
			y: centerY + radius * sine,
			normalRadius: cosine,
			normalY: sine,
			v: fromV + ((toV - fromV) * step) / steps,
		};
	});
}
