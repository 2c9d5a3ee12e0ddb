/*
 * Builds a capsule by describing its outline from the bottom pole to the top pole as two arcs with
 * straight rows between, which `buildLathe` then revolves about the y axis.
 */
import type { VertexData } from "../vertexData.ts";
import { arc, buildLathe, countOf, type OutlinePoint, orient } from "./surface.ts";

export interface CapsuleOptions {
	radius?: number;
	/** From end to end. A capsule lower than it is wide is a sphere. */
	height?: number;
	/** Rows of the straight part. */
	subdivisions?: number;
	/** Columns around. */
	tessellation?: number;
	/** Rows of each round end. */
	capSubdivisions?: number;
	topCapSubdivisions?: number;
	bottomCapSubdivisions?: number;
	sideOrientation?: number;
}

/** Stands upright along +y. */
export function CreateCapsuleVertexData(options: CapsuleOptions = {}): VertexData {
	const radius = options.radius ?? 0.25;
	const straight = Math.max(0, (options.height ?? 1) - 2 * radius);
	const capRows = countOf(options.capSubdivisions, 6);
	const bottomRows = countOf(options.bottomCapSubdivisions, capRows);
	const topRows = countOf(options.topCapSubdivisions, capRows);
	const rows = countOf(options.subdivisions, 2);

	// The length of the outline from pole to pole spreads v evenly over it: radius 0.25 and height
	// 1 give each cap about 0.31 of the texture. The 1 avoids dividing by zero.
	const outlineLength = Math.PI * radius + straight || 1;
	const capShare = (Math.PI * radius) / 2 / outlineLength;
	const bottom = arc(-straight / 2, radius, -Math.PI / 2, 0, bottomRows, 0, capShare);
	const top = arc(straight / 2, radius, 0, Math.PI / 2, topRows, 1 - capShare, 1);
	const middle: OutlinePoint[] = Array.from({ length: rows - 1 }, (_, row) => {
		const share = (row + 1) / rows;
		return { radius, y: (share - 0.5) * straight, normalRadius: 1, normalY: 0, v: capShare + share * (1 - 2 * capShare) };
	});
	// Without a straight part both arcs contain the same middle ring, so the top one drops its
	// first point.
	const outline = straight > 0 ? [...bottom, ...middle, ...top] : [...bottom, ...top.slice(1)];
	return orient(buildLathe(outline, countOf(options.tessellation, 16, 3)), options.sideOrientation);
}
