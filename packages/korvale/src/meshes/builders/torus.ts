import type { VertexData } from "../vertexData.ts";
import { buildLathe, countOf, type OutlinePoint, orient } from "./surface.ts";

export interface TorusOptions {
	/** Of the circle in the middle of the ring. */
	diameter?: number;
	/** Of the ring itself. */
	thickness?: number;
	tessellation?: number;
	sideOrientation?: number;
}

/** Lies flat around the y axis. */
export function CreateTorusVertexData(options: TorusOptions = {}): VertexData {
	const { diameter = 1, thickness = 0.5 } = options;
	const tessellation = countOf(options.tessellation, 16, 3);
	const outline: OutlinePoint[] = Array.from({ length: tessellation + 1 }, (_, step) => {
		// Begins inside, so that the seam is hidden; the last point is exactly the first.
		const angle = step === tessellation ? -Math.PI : (step / tessellation - 0.5) * 2 * Math.PI;
		const [cosine, sine] = [Math.cos(angle), Math.sin(angle)];
		return {
			radius: diameter / 2 + (thickness / 2) * cosine,
			y: (thickness / 2) * sine,
			normalRadius: cosine,
			normalY: sine,
			v: step / tessellation,
		};
	});
	return orient(buildLathe(outline, tessellation), options.sideOrientation);
}
