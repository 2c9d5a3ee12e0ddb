// Assigns triangles to the tiles of a navigation mesh. Instead of one list for each tile, this fills a single array in two passes
// over the triangles, because a level can have a million triangles and thousands of tiles.

import type { Slices } from "../../../../tools/slices.ts";

export interface TileGrid {
	/** Its lowest corner: x, y, z. */
	origin: readonly [number, number, number];
	/** How many tiles it has along X and along Z. */
	width: number;
	height: number;
	/** The side of a tile, in units of the scene. */
	tileWorldSize: number;
	/** How far a tile extends into its neighbours, on each side. */
	borderWorldSize: number;
}

export interface TilesTriangles {
	/** Tile i has the entries of `triangles` from `offsets[i]` up to, but not including, `offsets[i + 1]`. */
	offsets: Uint32Array;
	/** Indices of triangles, sorted by tile. */
	triangles: Uint32Array;
	maxTileTrianglesCount: number;
}

/** Triangles between two looks at the clock. */
const trianglesPerCheck = 20_000;

/** Calls `visit` for each tile that the bounding rectangle of a triangle overlaps. */
async function visitTiles(
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	{ origin, width, height, tileWorldSize, borderWorldSize }: TileGrid,
	slices: Slices,
	visit: (tile: number, triangle: number) => void,
): Promise<void> {
	const [originX, , originZ] = origin;
	for (let triangle = 0; triangle * 3 + 2 < indices.length; triangle++) {
		if (triangle % trianglesPerCheck === 0) {
			await slices.yieldIfDue();
		}
		const a = indices[triangle * 3]! * 3;
		const b = indices[triangle * 3 + 1]! * 3;
		const c = indices[triangle * 3 + 2]! * 3;
		const minX = Math.min(positions[a]!, positions[b]!, positions[c]!);
		const maxX = Math.max(positions[a]!, positions[b]!, positions[c]!);
		const minZ = Math.min(positions[a + 2]!, positions[b + 2]!, positions[c + 2]!);
		const maxZ = Math.max(positions[a + 2]!, positions[b + 2]!, positions[c + 2]!);
		const firstColumn = Math.max(0, Math.floor((minX - borderWorldSize - originX) / tileWorldSize));
		const lastColumn = Math.min(width - 1, Math.floor((maxX + borderWorldSize - originX) / tileWorldSize));
		const firstRow = Math.max(0, Math.floor((minZ - borderWorldSize - originZ) / tileWorldSize));
		const lastRow = Math.min(height - 1, Math.floor((maxZ + borderWorldSize - originZ) / tileWorldSize));
		for (let row = firstRow; row <= lastRow; row++) {
			for (let column = firstColumn; column <= lastColumn; column++) {
				visit(column + row * width, triangle);
			}
		}
	}
}

export async function getTilesTriangles(
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	grid: TileGrid,
	slices: Slices,
): Promise<TilesTriangles> {
	const offsets = new Uint32Array(grid.width * grid.height + 1);
	await visitTiles(positions, indices, grid, slices, (tile) => {
		offsets[tile + 1]!++;
	});
	let maxTileTrianglesCount = 0;
	for (let i = 1; i < offsets.length; i++) {
		maxTileTrianglesCount = Math.max(maxTileTrianglesCount, offsets[i]!);
		offsets[i]! += offsets[i - 1]!;
	}
	const triangles = new Uint32Array(offsets.at(-1)!);
	const next = offsets.slice(0, -1);
	await visitTiles(positions, indices, grid, slices, (tile, triangle) => {
		triangles[next[tile]!++] = triangle;
	});
	return { offsets, triangles, maxTileTrianglesCount };
}

/** The indices of all triangles that aren't too steep for an agent. */
export function listGround(positions: ArrayLike<number>, indices: ArrayLike<number>, walkableSlopeAngle: number): Uint32Array {
	const flattest = Math.cos((walkableSlopeAngle * Math.PI) / 180);
	const ground = new Uint32Array(indices.length);
	let length = 0;
	for (let i = 0; i + 2 < indices.length; i += 3) {
		const [a, b, c] = [indices[i]! * 3, indices[i + 1]! * 3, indices[i + 2]! * 3];
		const [ux, uy, uz] = [positions[b]! - positions[a]!, positions[b + 1]! - positions[a + 1]!, positions[b + 2]! - positions[a + 2]!];
		const [vx, vy, vz] = [positions[c]! - positions[a]!, positions[c + 1]! - positions[a + 1]!, positions[c + 2]! - positions[a + 2]!];
		const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx] as const;
		if (normal[1] > flattest * Math.hypot(...normal)) {
			ground.set([indices[i]!, indices[i + 1]!, indices[i + 2]!], length);
			length += 3;
		}
	}
	return ground.subarray(0, length);
}

/**
 * Whether more than `max` tiles contain ground, each of which would become a tile of the navigation mesh. This finds out in
 * advance whether a level is too large, since the generation could take hours.
 */
export function hasMoreTiles(
	positions: ArrayLike<number>,
	ground: ArrayLike<number>,
	{ origin, width, height, tileWorldSize }: TileGrid,
	max: number,
): boolean {
	const found = new Set<number>();
	/** X and Z of the three vertices, counted in tiles. */
	const vertices = new Float64Array(6);
	for (let i = 0; i + 2 < ground.length; i += 3) {
		for (let corner = 0; corner < 3; corner++) {
			const vertex = ground[i + corner]! * 3;
			vertices[corner * 2] = (positions[vertex]! - origin[0]) / tileWorldSize;
			vertices[corner * 2 + 1] = (positions[vertex + 2]! - origin[2]) / tileWorldSize;
		}
		const firstRow = Math.max(0, Math.floor(Math.min(vertices[1]!, vertices[3]!, vertices[5]!)));
		const lastRow = Math.min(height - 1, Math.floor(Math.max(vertices[1]!, vertices[3]!, vertices[5]!)));
		for (let row = firstRow; row <= lastRow; row++) {
			const [left, right] = getReach(vertices, row);
			for (let column = Math.max(0, Math.floor(left)); column <= Math.min(width - 1, Math.floor(right)); column++) {
				found.add(column + row * width);
				if (found.size > max) {
					return true;
				}
			}
		}
	}
	return false;
}

/** The extent of a triangle on X within a row. */
function getReach(vertices: Float64Array, row: number): [left: number, right: number] {
	let left = Number.POSITIVE_INFINITY;
	let right = Number.NEGATIVE_INFINITY;
	for (let edge = 0; edge < 3; edge++) {
		const from = edge * 2;
		const to = ((edge + 1) % 3) * 2;
		const [x, z] = [vertices[from]!, vertices[from + 1]!];
		const [dx, dz] = [vertices[to]! - x, vertices[to + 1]! - z];
		// The part of the edge inside the row. An edge parallel to the row is completely inside.
		const [enter, leave] = dz === 0 ? [0, 1] : [(row - z) / dz, (row + 1 - z) / dz].sort((a, b) => a - b);
		const [start, end] = [Math.max(0, enter!), Math.min(1, leave!)];
		if (start <= end) {
			left = Math.min(left, x + start * dx, x + end * dx);
			right = Math.max(right, x + start * dx, x + end * dx);
		}
	}
	return [left, right];
}
