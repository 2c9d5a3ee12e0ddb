// Simplification by quadratic error: each vertex remembers the planes of the triangles around it, as one symmetric
// 4 × 4 matrix (ten numbers). An edge is cheap to collapse when the end that stays lies near the planes of both ends.
// Vertices never move to new positions, so that texture coordinates, colours and bones stay right.

import type { TimeSlicer } from "../../misc/timeSlicer.ts";

/**
 * Reduces an indexed triangle list by merging one end of an edge into the other, and returns a
 * shorter list that still refers to the original positions. The quadrics are filled once from the
 * starting triangles and then carried through all passes. Each pass works on the triangle lists
 * around the vertices as they were when it began, so these lists are built anew after each pass.
 * The work pauses whenever the time slicer says that a pause is due.
 */
const numbersPerQuadric = 10;
/** The borders of an open surface hold this many times as strong as the surface. */
const borderWeight = 100;

/** The triangles that remain when about `wanted` of them are kept. */
export async function collapseEdges(
	positions: ArrayLike<number>,
	triangles: Uint32Array,
	wanted: number,
	pauses: TimeSlicer,
): Promise<Uint32Array> {
	const quadrics = new Float64Array((positions.length / 3) * numbersPerQuadric);
	// No copy is made: the first pass writes into the caller's array, and that same array is
	// returned when it is already small enough.
	let live = triangles;
	let around = listTriangles(live, positions.length / 3);
	await addPlanes(positions, live, around, quadrics, pauses);
	let boldness = 0.5;
	while (live.length / 3 > wanted) {
		const before = live.length;
		// The share shrinks near the goal so that the last pass stays choosy: with 1000 triangles
		// and 900 wanted it is 0.1, with 250 wanted it is held at 0.5.
		const work = new CollapsePass(positions, live, around, quadrics, Math.min(boldness, 1 - wanted / (live.length / 3)));
		// Counts corners, each standing for the edge to the next corner of its triangle. One
		// collapse can remove two triangles or more, so the result may fall slightly below
		// `wanted`.
		for (let vertex = 0; vertex < live.length && work.triangleCount > wanted; vertex++) {
			work.tryEdge(vertex);
			if ((vertex & 1023) === 0 && pauses.isDue) {
				await pauses.take();
			}
		}
		live = work.remaining();
		// Even the bolder limit removed nothing, so another pass would do the same and the loop
		// would never end.
		if (live.length === before && boldness === 1) {
			break;
		}
		// What is cheap may all be locked by its neighbours; then dearer edges have to do.
		boldness = live.length > before * 0.98 ? 1 : 0.5;
		around = listTriangles(live, positions.length / 3);
	}
	return live;
}

/** For each vertex, where its triangles begin: those of vertex v stand in `list` from `start[v]` to `start[v + 1]`. */
interface TrianglesAround {
	start: Uint32Array;
	list: Uint32Array;
}

/**
 * A counting sort. For the triangles 0 1 2 and 2 1 3, `start` becomes 0, 1, 3, 5, 6, and vertex 1
 * finds the entries 0 and 3 in `list`.
 */
function listTriangles(triangles: Uint32Array, vertexCount: number): TrianglesAround {
	const start = new Uint32Array(vertexCount + 1);
	for (const vertex of triangles) {
		// Counted one place further on, so that the running sum below turns the counts into
		// beginnings.
		start[vertex + 1]!++;
	}
	for (let vertex = 0; vertex < vertexCount; vertex++) {
		start[vertex + 1]! += start[vertex]!;
	}
	const next = start.slice();
	const list = new Uint32Array(triangles.length);
	for (let vertex = 0; vertex < triangles.length; vertex++) {
		// An entry is the index of the triangle's first corner, a multiple of 3, and not the
		// triangle's number.
		list[next[triangles[vertex]!]!++] = vertex - (vertex % 3);
	}
	return { start, list };
}

/**
 * Stores the upper half of the matrix row by row: aa, ab, ac, ad, bb, bc, bd, cc, cd, dd.
 * `errorAt` relies on this order.
 */
function addPlane(quadrics: Float64Array, vertex: number, a: number, b: number, c: number, d: number, weight: number): void {
	const at = vertex * numbersPerQuadric;
	const plane = [a, b, c, d];
	let slot = at;
	for (let row = 0; row < 4; row++) {
		for (let column = row; column < 4; column++) {
			quadrics[slot++]! += weight * plane[row]! * plane[column]!;
		}
	}
}

/**
 * The sum of the weighted squared distances from the vertex to the planes of both ends. Slots off
 * the diagonal count twice, because only one half of the matrix is stored.
 */
function errorAt(quadrics: Float64Array, one: number, other: number, positions: ArrayLike<number>, vertex: number): number {
	const [x, y, z] = [positions[vertex * 3]!, positions[vertex * 3 + 1]!, positions[vertex * 3 + 2]!];
	const q = (slot: number) => quadrics[one * numbersPerQuadric + slot]! + quadrics[other * numbersPerQuadric + slot]!;
	return (
		q(0) * x * x +
		2 * (q(1) * x * y + q(2) * x * z + q(3) * x) +
		q(4) * y * y +
		2 * (q(5) * y * z + q(6) * y) +
		q(7) * z * z +
		2 * q(8) * z +
		q(9)
	);
}

function normalOf(p: ArrayLike<number>, a: number, b: number, c: number): [number, number, number] {
	const [ux, uy, uz] = [p[b * 3]! - p[a * 3]!, p[b * 3 + 1]! - p[a * 3 + 1]!, p[b * 3 + 2]! - p[a * 3 + 2]!];
	const [vx, vy, vz] = [p[c * 3]! - p[a * 3]!, p[c * 3 + 1]! - p[a * 3 + 1]!, p[c * 3 + 2]! - p[a * 3 + 2]!];
	const [x, y, z] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
	// A triangle without area gets a zero normal instead of NaN, so its plane adds nothing to the
	// quadrics.
	const length = Math.hypot(x, y, z) || 1;
	return [x / length, y / length, z / length];
}

async function addPlanes(
	positions: ArrayLike<number>,
	triangles: Uint32Array,
	around: TrianglesAround,
	quadrics: Float64Array,
	pauses: TimeSlicer,
): Promise<void> {
	for (let at = 0; at < triangles.length; at += 3) {
		if (at % 3072 === 0 && pauses.isDue) {
			await pauses.take();
		}
		const vertices = [triangles[at]!, triangles[at + 1]!, triangles[at + 2]!] as const;
		const [x, y, z] = normalOf(positions, vertices[0], vertices[1], vertices[2]);
		const first = vertices[0] * 3;
		const d = -(x * positions[first]! + y * positions[first + 1]! + z * positions[first + 2]!);
		for (const [index, vertex] of vertices.entries()) {
			addPlane(quadrics, vertex, x, y, z, d, 1);
			const next = vertices[(index + 1) % 3]!;
			// An edge that only this triangle uses is a border; inside a closed surface the
			// neighbouring triangle would be counted too.
			if (countShared(triangles, around, vertex, next) === 1) {
				addBorder(positions, quadrics, vertex, next, [x, y, z]);
			}
		}
	}
}

/** A plane through the edge, upright on its triangle: it costs to leave the border line. */
function addBorder(positions: ArrayLike<number>, quadrics: Float64Array, from: number, to: number, normal: number[]): void {
	const edge = [0, 1, 2].map((axis) => positions[to * 3 + axis]! - positions[from * 3 + axis]!);
	const length = Math.hypot(edge[0]!, edge[1]!, edge[2]!) || 1;
	const x = (edge[1]! * normal[2]! - edge[2]! * normal[1]!) / length;
	const y = (edge[2]! * normal[0]! - edge[0]! * normal[2]!) / length;
	const z = (edge[0]! * normal[1]! - edge[1]! * normal[0]!) / length;
	const d = -(x * positions[from * 3]! + y * positions[from * 3 + 1]! + z * positions[from * 3 + 2]!);
	addPlane(quadrics, from, x, y, z, d, borderWeight);
	addPlane(quadrics, to, x, y, z, d, borderWeight);
}

function hasVertex(triangles: Uint32Array, triangle: number, vertex: number): boolean {
	return triangles[triangle] === vertex || triangles[triangle + 1] === vertex || triangles[triangle + 2] === vertex;
}

function countShared(triangles: Uint32Array, { start, list }: TrianglesAround, one: number, other: number): number {
	let count = 0;
	for (let at = start[one]!; at < start[one + 1]!; at++) {
		count += hasVertex(triangles, list[at]!, other) ? 1 : 0;
	}
	return count;
}

/** One walk over all edges, in which each vertex takes part in at most one collapse. */
class CollapsePass {
	triangleCount: number;
	/**
	 * Locks both ends of a collapse for the rest of the pass: `_collapse` doesn't add the
	 * triangles of the vertex that is gone to the list of the one that stays, so that list is
	 * incomplete until it is rebuilt.
	 */
	private readonly _isTouched: Uint8Array;
	private readonly _limit: number;

	constructor(
		private readonly _positions: ArrayLike<number>,
		private readonly _triangles: Uint32Array,
		private readonly _around: TrianglesAround,
		private readonly _quadrics: Float64Array,
		share: number,
	) {
		this.triangleCount = _triangles.length / 3;
		this._isTouched = new Uint8Array(_positions.length / 3);
		this._limit = this._findLimit(share);
	}

	/** What a collapse may cost in this pass: as much as the dearest of the cheapest `share` of all edges. */
	private _findLimit(share: number): number {
		// Large meshes are only sampled: 60000 corners give a step of 30 and thus 2000 costs to
		// sort.
		const step = Math.max(1, Math.floor(this._triangles.length / 2000));
		const costs: number[] = [];
		for (let vertex = 0; vertex < this._triangles.length; vertex += step) {
			const [from, to] = this._edgeAt(vertex);
			costs.push(Math.min(this._costOf(from, to, to), this._costOf(from, to, from)));
		}
		costs.sort((a, b) => a - b);
		// With 10 costs and a share of 0.5 this is index 5, the sixth cheapest. The bound keeps
		// the index inside the array when the share is close to 1.
		return costs[Math.min(costs.length - 1, Math.ceil(costs.length * share))]!;
	}

	private _edgeAt(vertex: number): [number, number] {
		const next = vertex % 3 === 2 ? vertex - 2 : vertex + 1;
		return [this._triangles[vertex]!, this._triangles[next]!];
	}

	private _costOf(one: number, other: number, kept: number): number {
		return errorAt(this._quadrics, one, other, this._positions, kept);
	}

	tryEdge(vertex: number): void {
		const [a, b] = this._edgeAt(vertex);
		// Both ends are the same once an earlier collapse has flattened this triangle.
		if (a === b || this._isTouched[a] || this._isTouched[b]) {
			return;
		}
		const [costA, costB] = [this._costOf(a, b, a), this._costOf(a, b, b)];
		// The end with the lower error stays; at equal cost it is `b`.
		const [gone, kept, cost] = costA < costB ? [b, a, costA] : [a, b, costB];
		if (cost <= this._limit && !this._wouldFold(gone, kept)) {
			this._collapse(gone, kept);
		}
	}

	/** Whether a triangle would flip, or the surface be pinched together. */
	private _wouldFold(gone: number, kept: number): boolean {
		const { start, list } = this._around;
		const triangles = this._triangles;
		const neighbours = new Set<number>();
		for (let at = start[gone]!; at < start[gone + 1]!; at++) {
			const triangle = list[at]!;
			const vertices = [triangles[triangle]!, triangles[triangle + 1]!, triangles[triangle + 2]!] as const;
			// A collapse of the two other corners may have flattened this triangle earlier in the
			// pass; it no longer belongs to the surface.
			if (!vertices.includes(gone) || vertices[0] === vertices[1] || vertices[1] === vertices[2] || vertices[2] === vertices[0]) {
				continue;
			}
			for (const vertex of vertices) {
				neighbours.add(vertex);
			}
			// A triangle that has both ends disappears with the collapse, so its normal doesn't
			// matter. Its corners were still noted as neighbours above.
			if (vertices.includes(kept)) {
				continue;
			}
			const [a, b, c] = vertices;
			const [oldX, oldY, oldZ] = normalOf(this._positions, a, b, c);
			const [x, y, z] = normalOf(this._positions, a === gone ? kept : a, b === gone ? kept : b, c === gone ? kept : c);
			// Both normals have length 1, so this is the cosine of the turn: more than about 78
			// degrees is refused. A triangle that would lose its area has a zero normal and is
			// refused as well.
			if (oldX * x + oldY * y + oldZ * z < 0.2) {
				return true;
			}
		}
		let shared = 0;
		// The two ends are neighbours of each other and must not count. Adding each vertex once it
		// is seen keeps one that lies in several triangles from counting twice.
		const counted = new Set<number>([gone, kept]);
		for (let at = start[kept]!; at < start[kept + 1]!; at++) {
			for (let corner = list[at]!; corner < list[at]! + 3; corner++) {
				const vertex = triangles[corner]!;
				if (!counted.has(vertex) && neighbours.has(vertex)) {
					shared++;
				}
				counted.add(vertex);
			}
		}
		// An edge between two triangles normally shares just their two opposite corners, and a
		// border edge one. A further common neighbour means that the collapse would join separate
		// parts of the surface.
		return shared > 2;
	}

	private _collapse(gone: number, kept: number): void {
		const { start, list } = this._around;
		for (let at = start[gone]!; at < start[gone + 1]!; at++) {
			const triangle = list[at]!;
			const wasThere = this._hasArea(triangle);
			for (let vertex = triangle; vertex < triangle + 3; vertex++) {
				if (this._triangles[vertex] === gone) {
					this._triangles[vertex] = kept;
				}
			}
			// Only a triangle that loses its area right now is subtracted; one that was flat
			// before must not lower the count again.
			this.triangleCount -= wasThere && !this._hasArea(triangle) ? 1 : 0;
		}
		for (let slot = 0; slot < numbersPerQuadric; slot++) {
			// The vertex that stays takes over the planes of the one that is gone, so later passes
			// still measure against the starting surface.
			this._quadrics[kept * numbersPerQuadric + slot]! += this._quadrics[gone * numbersPerQuadric + slot]!;
		}
		this._isTouched[gone] = 1;
		this._isTouched[kept] = 1;
	}

	/**
	 * Compares indices only: three different vertices on one line still count as a triangle.
	 */
	private _hasArea(triangle: number): boolean {
		const [a, b, c] = [this._triangles[triangle], this._triangles[triangle + 1], this._triangles[triangle + 2]];
		return a !== b && b !== c && c !== a;
	}

	remaining(): Uint32Array {
		const result = new Uint32Array(this.triangleCount * 3);
		let length = 0;
		for (let triangle = 0; triangle < this._triangles.length; triangle += 3) {
			if (this._hasArea(triangle)) {
				result.set(this._triangles.subarray(triangle, triangle + 3), length);
				length += 3;
			}
		}
		// Triangles that came in already flat are part of `triangleCount` but aren't copied, so
		// the end of the array may be unused.
		return result.slice(0, length);
	}
}
