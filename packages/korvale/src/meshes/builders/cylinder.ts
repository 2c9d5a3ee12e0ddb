/*
 * Describes a cylinder or cone as an outline of bottom disc, side and top disc, which `buildLathe`
 * revolves. An end of radius 0 gets no disc.
 */
import type { VertexData } from "../vertexData.ts";
import { buildLathe, countOf, type OutlinePoint, orient } from "./surface.ts";

export interface CylinderOptions {
	height?: number;
	/** Both ends; each can be given on its own. 0 makes a cone. */
	diameter?: number;
	diameterTop?: number;
	diameterBottom?: number;
	/** Rows of the side. */
	subdivisions?: number;
	/** Columns around. */
	tessellation?: number;
	sideOrientation?: number;
}

export function CreateCylinderVertexData(options: CylinderOptions = {}): VertexData {
	const { height = 2, diameter = 1 } = options;
	const bottom = (options.diameterBottom ?? diameter) / 2;
	const top = (options.diameterTop ?? diameter) / 2;
	const rows = countOf(options.subdivisions, 1);

	const outline: OutlinePoint[] = [];
	if (bottom > 0) {
		outline.push({ radius: 0, y: -height / 2, normalRadius: 0, normalY: -1, v: 0, discRadius: bottom });
		outline.push({ radius: bottom, y: -height / 2, normalRadius: 0, normalY: -1, v: 0, discRadius: bottom });
	}
	for (let row = 0; row <= rows; row++) {
		const v = row / rows;
		const radius = bottom + (top - bottom) * v;
		// The normal is perpendicular to the slope: height 10 with radii 5 and 0 gives (10, 5),
		// leaning upwards, and is scaled to length one later. The break keeps the side from being
		// joined to the bottom disc, whose rim needs its own normals.
		outline.push({ radius, y: (v - 0.5) * height, normalRadius: height, normalY: bottom - top, v, isBreak: row === 0 });
	}
	if (top > 0) {
		outline.push({ radius: top, y: height / 2, normalRadius: 0, normalY: 1, v: 1, discRadius: top, isBreak: true });
		outline.push({ radius: 0, y: height / 2, normalRadius: 0, normalY: 1, v: 1, discRadius: top });
	}
	return orient(buildLathe(outline, countOf(options.tessellation, 24, 3)), options.sideOrientation);
}
