/*
 * Builds the vertices and triangles of a box centred on the origin. A fixed table describes the
 * six sides; each is expanded into four corners, scaled to the requested size, and the result goes
 * through orient with the caller's sideOrientation.
 */
import type { VertexData } from "../vertexData.ts";
import { orient, VertexWriter } from "./surface.ts";

export interface BoxOptions {
	/** All three at once; each can be given on its own. */
	size?: number;
	width?: number;
	height?: number;
	depth?: number;
	sideOrientation?: number;
}

/** The side's normal, and the directions to its right and up, seen from outside. */
const sides = [
	{ normal: [0, 0, -1], right: [1, 0, 0], up: [0, 1, 0] },
	{ normal: [0, 0, 1], right: [-1, 0, 0], up: [0, 1, 0] },
	{ normal: [1, 0, 0], right: [0, 0, 1], up: [0, 1, 0] },
	{ normal: [-1, 0, 0], right: [0, 0, -1], up: [0, 1, 0] },
	{ normal: [0, 1, 0], right: [1, 0, 0], up: [0, 0, 1] },
	{ normal: [0, -1, 0], right: [1, 0, 0], up: [0, 0, -1] },
];

/**
 * Corners 0 to 3 are bottom left, bottom right, top left and top right, so side 1 becomes 4, 5, 7
 * and 4, 7, 6.
 */
const triangles = Uint32Array.from(sides.flatMap((_, side) => [0, 1, 3, 0, 3, 2].map((corner) => side * 4 + corner)));

export function CreateBoxVertexData(options: BoxOptions = {}): VertexData {
	const { size = 1, sideOrientation } = options;
	const halfX = (options.width ?? size) / 2;
	const halfY = (options.height ?? size) / 2;
	const halfZ = (options.depth ?? size) / 2;
	// Six sides with four corners each, not shared, because each side has its own normal.
	const writer = new VertexWriter(24);
	for (const { normal, right, up } of sides) {
		for (let corner = 0; corner < 4; corner++) {
			const u = corner & 1;
			const v = corner >> 1;
			const x = normal[0]! + (u * 2 - 1) * right[0]! + (v * 2 - 1) * up[0]!;
			const y = normal[1]! + (u * 2 - 1) * right[1]! + (v * 2 - 1) * up[1]!;
			const z = normal[2]! + (u * 2 - 1) * right[2]! + (v * 2 - 1) * up[2]!;
			writer.add(x * halfX, y * halfY, z * halfZ, normal[0]!, normal[1]!, normal[2]!, u, v);
		}
	}
	// A copy, so that changes to one box's indices do not reach the shared table.
	return orient(writer.toVertexData(triangles.slice()), sideOrientation);
}
