/*
 * Revolves a half circle from pole to pole into a sphere.
 */
import type { VertexData } from "../vertexData.ts";
import { arc, buildLathe, countOf, orient } from "./surface.ts";

export interface SphereOptions {
	diameter?: number;
	/** Rows from pole to pole; twice as many around. */
	segments?: number;
	sideOrientation?: number;
}

export function CreateSphereVertexData(options: SphereOptions = {}): VertexData {
	const radius = (options.diameter ?? 1) / 2;
	// At least 2 rows, as a single one would join pole to pole and leave no surface.
	const rows = countOf(options.segments, 32, 2);
	return orient(buildLathe(arc(0, radius, -Math.PI / 2, Math.PI / 2, rows, 0, 1), rows * 2), options.sideOrientation);
}
