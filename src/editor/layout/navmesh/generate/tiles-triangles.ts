// Which triangles lie in which tile of a navigation mesh. Two passes over the triangles, counting and filling, and no list
// for each tile: a level can have a million of the one and thousands of the other.

export interface TileGrid {
	/** Its lowest corner: x, y, z. */
	origin: readonly [number, number, number];
	/** How many tiles it has along X and along Z. */
	width: number;
	height: number;
	/** The side of a tile, in units of the scene. */
	tileWorldSize: number;
	/** What a tile sees of its neighbours, on each side. */
	borderWorldSize: number;
}

export interface TilesTriangles {
	/** The triangles of tile i are the entries from `offsets[i]` up to `offsets[i + 1]`, which isn't one of them. */
	offsets: Uint32Array;
	/** Numbers of triangles, tile by tile. */
	triangles: Uint32Array;
	maxTileTrianglesCount: number;
}

/** Calls back with each tile that the extent of a triangle reaches. */
function visitTiles(
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	{ origin, width, height, tileWorldSize, borderWorldSize }: TileGrid,
	visit: (tile: number, triangle: number) => void,
): void {
	const [originX, , originZ] = origin;
	for (let triangle = 0; triangle * 3 + 2 < indices.length; triangle++) {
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

export function getTilesTriangles(positions: ArrayLike<number>, indices: ArrayLike<number>, grid: TileGrid): TilesTriangles {
	const offsets = new Uint32Array(grid.width * grid.height + 1);
	visitTiles(positions, indices, grid, (tile) => {
		offsets[tile + 1]!++;
	});
	let maxTileTrianglesCount = 0;
	for (let i = 1; i < offsets.length; i++) {
		maxTileTrianglesCount = Math.max(maxTileTrianglesCount, offsets[i]!);
		offsets[i]! += offsets[i - 1]!;
	}
	const triangles = new Uint32Array(offsets.at(-1)!);
	const next = offsets.slice(0, -1);
	visitTiles(positions, indices, grid, (tile, triangle) => {
		triangles[next[tile]!++] = triangle;
	});
	return { offsets, triangles, maxTileTrianglesCount };
}

/**
 * Whether more tiles than `most` have ground to stand on. Each of them becomes a tile of the navigation mesh, so that a level
 * that has no room there is known before hours of work. Steep triangles and ceilings don't count.
 */
export function hasMoreWalkableTiles(
	positions: ArrayLike<number>,
	indices: ArrayLike<number>,
	{ origin, width, height, tileWorldSize }: TileGrid,
	walkableSlopeAngle: number,
	most: number,
): boolean {
	if (width * height <= most) {
		return false;
	}
	const flattest = Math.cos((walkableSlopeAngle * Math.PI) / 180);
	const found = new Set<number>();
	const corners = new Float64Array(9);
	for (let i = 0; i + 2 < indices.length; i += 3) {
		for (let corner = 0; corner < 3; corner++) {
			const vertex = indices[i + corner]! * 3;
			corners[corner * 3] = (positions[vertex]! - origin[0]) / tileWorldSize;
			corners[corner * 3 + 1] = positions[vertex + 1]! / tileWorldSize;
			corners[corner * 3 + 2] = (positions[vertex + 2]! - origin[2]) / tileWorldSize;
		}
		if (!isWalkable(corners, flattest)) {
			continue;
		}
		const firstRow = Math.max(0, Math.floor(Math.min(corners[2]!, corners[5]!, corners[8]!)));
		const lastRow = Math.min(height - 1, Math.floor(Math.max(corners[2]!, corners[5]!, corners[8]!)));
		for (let row = firstRow; row <= lastRow; row++) {
			const [left, right] = getReach(corners, row);
			for (let column = Math.max(0, Math.floor(left)); column <= Math.min(width - 1, Math.floor(right)); column++) {
				found.add(column + row * width);
				if (found.size > most) {
					return true;
				}
			}
		}
	}
	return false;
}

function isWalkable(c: Float64Array, flattest: number): boolean {
	const [ax, ay, az] = [c[3]! - c[0]!, c[4]! - c[1]!, c[5]! - c[2]!];
	const [bx, by, bz] = [c[6]! - c[0]!, c[7]! - c[1]!, c[8]! - c[2]!];
	const normal = [ay * bz - az * by, az * bx - ax * bz, ax * by - ay * bx] as const;
	return normal[1] > flattest * Math.hypot(...normal);
}

/** From where to where on X a triangle reaches within a row, counted in tiles. */
function getReach(c: Float64Array, row: number): [left: number, right: number] {
	let left = Number.POSITIVE_INFINITY;
	let right = Number.NEGATIVE_INFINITY;
	for (let edge = 0; edge < 3; edge++) {
		const from = edge * 3;
		const to = ((edge + 1) % 3) * 3;
		const [x, z] = [c[from]!, c[from + 2]!];
		const [dx, dz] = [c[to]! - x, c[to + 2]! - z];
		// Where the edge enters and leaves the row; one that runs along it lies in it whole.
		const [enter, leave] = dz === 0 ? [0, 1] : [(row - z) / dz, (row + 1 - z) / dz].sort((a, b) => a - b);
		const [start, end] = [Math.max(0, enter!), Math.min(1, leave!)];
		if (start <= end) {
			left = Math.min(left, x + start * dx, x + end * dx);
			right = Math.max(right, x + start * dx, x + end * dx);
		}
	}
	return [left, right];
}
