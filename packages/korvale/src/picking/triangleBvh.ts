// A bounding volume hierarchy (BVH) over the triangles of one mesh. It answers "what does this ray hit first" and "which triangles reach
// into this box" for a million triangles in microseconds. All in typed arrays: nothing is allocated by a question.

/** In milliseconds. */
const maxSliceTime = 8;

/** Triangles that are looked at between two chances to yield. */
const pauseAfter = 50_000;

/** Without pauses. */
function finish(steps: Iterator<void>): void {
	while (!steps.next().done) {}
}

/** Triangles in a leaf. */
const leafSize = 8;

/** Minimum and maximum of one node at a time. */
const spread = new Float64Array(6);

export interface TriangleHit {
	/** Index of the triangle; -1 when nothing was hit. */
	triangle: number;
	/** In lengths of the ray's direction. */
	distance: number;
	/** Barycentric coordinates: the shares of the triangle's second and third vertex. */
	u: number;
	v: number;
}

export class TriangleBvh {
	/** Minimum and maximum of each node. */
	private _bounds = new Float32Array(0);
	/** For a leaf the index of its first triangle in `_order`, else the first of its two children. */
	private _first = new Uint32Array(0);
	/** Triangles of a leaf; 0 for other nodes. */
	private _count = new Uint32Array(0);
	private _nodeCount = 0;
	private _order = new Uint32Array(0);
	private readonly _stack = new Uint32Array(128);

	private constructor(
		public positions: Float32Array,
		/** None: the vertices stand in threes. */
		private readonly _indices: Uint32Array | null,
	) {}

	static build(positions: Float32Array, indices: Uint32Array | null): TriangleBvh {
		const tree = new TriangleBvh(positions, indices);
		finish(tree._build());
		return tree;
	}

	/** In steps of a few milliseconds, between which the page goes on. */
	static async buildSlowly(positions: Float32Array, indices: Uint32Array | null): Promise<TriangleBvh> {
		const tree = new TriangleBvh(positions, indices);
		let start = performance.now();
		for (const _ of tree._build()) {
			if (performance.now() - start > maxSliceTime) {
				await new Promise((resolve) => setTimeout(resolve));
				start = performance.now();
			}
		}
		return tree;
	}

	get triangleCount(): number {
		return Math.floor((this._indices?.length ?? this.positions.length / 3) / 3);
	}

	/** Index of one of a triangle's three vertices. */
	vertexAt(triangle: number, vertex: number): number {
		const at = triangle * 3 + vertex;
		return this._indices ? this._indices[at]! : at;
	}

	/** Another tree of the same triangles, with other vertex positions. */
	copyTo(positions: Float32Array): TriangleBvh {
		const copy = new TriangleBvh(positions, this._indices);
		// Only the boxes differ.
		copy._first = this._first;
		copy._count = this._count;
		copy._order = this._order;
		copy._nodeCount = this._nodeCount;
		copy._bounds = new Float32Array(this._bounds.length);
		copy.move(positions);
		return copy;
	}

	/** Sets other vertex positions and refits the boxes. */
	move(positions: Float32Array): void {
		this.positions = positions;
		finish(this._fitBounds());
	}

	// ── Building ──

	private *_measureCenters(): Generator<void, Float32Array> {
		const centers = new Float32Array(this.triangleCount * 3);
		for (let from = 0; from < this.triangleCount; from += pauseAfter) {
			this._measureCentersOf(from, Math.min(from + pauseAfter, this.triangleCount), centers);
			yield;
		}
		return centers;
	}

	private _measureCentersOf(from: number, to: number, centers: Float32Array): void {
		const p = this.positions;
		for (let triangle = from; triangle < to; triangle++) {
			const a = this.vertexAt(triangle, 0) * 3;
			const b = this.vertexAt(triangle, 1) * 3;
			const c = this.vertexAt(triangle, 2) * 3;
			centers[triangle * 3] = (p[a]! + p[b]! + p[c]!) / 3;
			centers[triangle * 3 + 1] = (p[a + 1]! + p[b + 1]! + p[c + 1]!) / 3;
			centers[triangle * 3 + 2] = (p[a + 2]! + p[b + 2]! + p[c + 2]!) / 3;
		}
	}

	/** Yields now and then, so that the caller can let the page draw meanwhile. */
	private *_build(): Generator<void, void> {
		const centers = yield* this._measureCenters();
		const total = this.triangleCount;
		this._order = new Uint32Array(total);
		for (let triangle = 0; triangle < total; triangle++) {
			this._order[triangle] = triangle;
		}
		const room = Math.max(1, total * 2);
		this._first = new Uint32Array(room);
		this._count = new Uint32Array(room);
		this._count[0] = total;
		this._nodeCount = 1;
		// Children always stand behind their parent, so this walk reaches each node once.
		let looked = 0;
		for (let node = 0; node < this._nodeCount; node++) {
			const first = this._first[node]!;
			const count = this._count[node]!;
			looked += count;
			if (looked > pauseAfter) {
				looked = 0;
				yield;
			}
			const middle = count > leafSize ? yield* this._split(first, count, centers) : 0;
			if (middle === 0) {
				continue;
			}
			const child = this._nodeCount;
			this._nodeCount += 2;
			this._first[child] = first;
			this._count[child] = middle - first;
			this._first[child + 1] = middle;
			this._count[child + 1] = first + count - middle;
			this._first[node] = child;
			this._count[node] = 0;
		}
		this._first = this._first.slice(0, this._nodeCount);
		this._count = this._count.slice(0, this._nodeCount);
		this._bounds = new Float32Array(this._nodeCount * 6);
		yield* this._fitBounds();
	}

	/** Parts triangles in the middle of the axis on which they spread most. 0 when all have one centre. */
	private *_split(first: number, count: number, centers: Float32Array): Generator<void, number> {
		spread.fill(Number.POSITIVE_INFINITY, 0, 3).fill(Number.NEGATIVE_INFINITY, 3);
		let box = spread;
		for (let from = first; from < first + count; from += pauseAfter) {
			this._measureSpread(from, Math.min(from + pauseAfter, first + count), centers, box);
			if (count > pauseAfter) {
				// Others may build a tree during a pause.
				box = box === spread ? spread.slice() : box;
				yield;
			}
		}
		const [sizeX, sizeY, sizeZ] = [box[3]! - box[0]!, box[4]! - box[1]!, box[5]! - box[2]!];
		const axis = sizeX >= sizeY && sizeX >= sizeZ ? 0 : sizeY >= sizeZ ? 1 : 2;
		const middle = (box[axis]! + box[axis + 3]!) / 2;
		if (!(Math.max(sizeX, sizeY, sizeZ) > 0)) {
			return 0;
		}
		const order = this._order;
		let left = first;
		let right = first + count - 1;
		while (left <= right) {
			for (let steps = 0; steps < pauseAfter && left <= right; steps++) {
				const triangle = order[left]!;
				if (centers[triangle * 3 + axis]! < middle) {
					left++;
				} else {
					order[left] = order[right]!;
					order[right] = triangle;
					right--;
				}
			}
			if (count > pauseAfter) {
				yield;
			}
		}
		// Rounding can leave one side empty when the spread is tiny.
		return left === first || left === first + count ? first + (count >> 1) : left;
	}

	/** Grows a box (minimum, then maximum) to hold the centres of some triangles. */
	private _measureSpread(from: number, to: number, centers: Float32Array, box: Float64Array): void {
		const order = this._order;
		let [lowX, lowY, lowZ, highX, highY, highZ] = [box[0]!, box[1]!, box[2]!, box[3]!, box[4]!, box[5]!];
		for (let at = from; at < to; at++) {
			const center = order[at]! * 3;
			const x = centers[center]!;
			const y = centers[center + 1]!;
			const z = centers[center + 2]!;
			lowX = Math.min(x, lowX);
			lowY = Math.min(y, lowY);
			lowZ = Math.min(z, lowZ);
			highX = Math.max(x, highX);
			highY = Math.max(y, highY);
			highZ = Math.max(z, highZ);
		}
		[box[0], box[1], box[2], box[3], box[4], box[5]] = [lowX, lowY, lowZ, highX, highY, highZ];
	}

	private *_fitBounds(): Generator<void, void> {
		const bounds = this._bounds;
		for (let node = this._nodeCount - 1; node >= 0; node--) {
			if (node % pauseAfter === 0) {
				yield;
			}
			const at = node * 6;
			if (this._count[node]! > 0 || this._nodeCount === 1) {
				this._fitLeaf(node);
				continue;
			}
			const one = this._first[node]! * 6;
			const other = one + 6;
			for (let axis = 0; axis < 3; axis++) {
				bounds[at + axis] = Math.min(bounds[one + axis]!, bounds[other + axis]!);
				bounds[at + 3 + axis] = Math.max(bounds[one + 3 + axis]!, bounds[other + 3 + axis]!);
			}
		}
	}

	private _fitLeaf(node: number): void {
		const bounds = this._bounds;
		const p = this.positions;
		const at = node * 6;
		bounds.fill(Number.POSITIVE_INFINITY, at, at + 3);
		bounds.fill(Number.NEGATIVE_INFINITY, at + 3, at + 6);
		for (let index = this._first[node]!; index < this._first[node]! + this._count[node]!; index++) {
			for (let corner = 0; corner < 3; corner++) {
				const vertex = this.vertexAt(this._order[index]!, corner) * 3;
				for (let axis = 0; axis < 3; axis++) {
					const value = p[vertex + axis]!;
					bounds[at + axis] = Math.min(value, bounds[at + axis]!);
					bounds[at + 3 + axis] = Math.max(value, bounds[at + 3 + axis]!);
				}
			}
		}
	}

	// ── Questions ──

	/**
	 * The nearest hit, from either side, that lies no farther than `hit.distance`; `hit` is left alone when there is
	 * none. `accepts` may refuse triangles.
	 */
	intersect(
		originX: number,
		originY: number,
		originZ: number,
		directionX: number,
		directionY: number,
		directionZ: number,
		hit: TriangleHit,
		accepts?: (triangle: number) => boolean,
	): void {
		const bounds = this._bounds;
		const stack = this._stack;
		const inverseX = 1 / directionX;
		const inverseY = 1 / directionY;
		const inverseZ = 1 / directionZ;
		const enter = (node: number): number => {
			const at = node * 6;
			let near = 0;
			let far = hit.distance;
			for (let axis = 0; axis < 3; axis++) {
				const along = axis === 0 ? directionX : axis === 1 ? directionY : directionZ;
				const origin = axis === 0 ? originX : axis === 1 ? originY : originZ;
				const low = bounds[at + axis]!;
				const high = bounds[at + 3 + axis]!;
				if (along === 0) {
					far = origin < low || origin > high ? -1 : far;
					continue;
				}
				const inverse = axis === 0 ? inverseX : axis === 1 ? inverseY : inverseZ;
				const one = (low - origin) * inverse;
				const other = (high - origin) * inverse;
				near = Math.max(near, Math.min(one, other));
				far = Math.min(far, Math.max(one, other));
			}
			// A small tolerance for rounding: flat boxes are common.
			return near <= far * (1 + 1e-6) + 1e-9 ? near : Number.POSITIVE_INFINITY;
		};
		let depth = 0;
		stack[depth++] = 0;
		while (depth > 0) {
			const node = stack[--depth]!;
			if (enter(node) === Number.POSITIVE_INFINITY) {
				continue;
			}
			const count = this._count[node]!;
			if (count > 0) {
				for (let index = this._first[node]!; index < this._first[node]! + count; index++) {
					this._hitTriangle(this._order[index]!, originX, originY, originZ, directionX, directionY, directionZ, hit, accepts);
				}
				continue;
			}
			if (this._nodeCount === 1) {
				return;
			}
			const child = this._first[node]!;
			const isFirstNearer = enter(child) <= enter(child + 1);
			stack[depth++] = isFirstNearer ? child + 1 : child;
			stack[depth++] = isFirstNearer ? child : child + 1;
		}
	}

	private _hitTriangle(
		triangle: number,
		originX: number,
		originY: number,
		originZ: number,
		directionX: number,
		directionY: number,
		directionZ: number,
		hit: TriangleHit,
		accepts?: (triangle: number) => boolean,
	): void {
		const p = this.positions;
		const a = this.vertexAt(triangle, 0) * 3;
		const b = this.vertexAt(triangle, 1) * 3;
		const c = this.vertexAt(triangle, 2) * 3;
		const [ax, ay, az] = [p[a]!, p[a + 1]!, p[a + 2]!];
		const abX = p[b]! - ax;
		const abY = p[b + 1]! - ay;
		const abZ = p[b + 2]! - az;
		const acX = p[c]! - ax;
		const acY = p[c + 1]! - ay;
		const acZ = p[c + 2]! - az;
		const crossX = directionY * acZ - directionZ * acY;
		const crossY = directionZ * acX - directionX * acZ;
		const crossZ = directionX * acY - directionY * acX;
		const determinant = abX * crossX + abY * crossY + abZ * crossZ;
		if (determinant === 0) {
			return;
		}
		const inverse = 1 / determinant;
		const fromX = originX - ax;
		const fromY = originY - ay;
		const fromZ = originZ - az;
		const u = (fromX * crossX + fromY * crossY + fromZ * crossZ) * inverse;
		if (!(u >= 0 && u <= 1)) {
			return;
		}
		const otherX = fromY * abZ - fromZ * abY;
		const otherY = fromZ * abX - fromX * abZ;
		const otherZ = fromX * abY - fromY * abX;
		const v = (directionX * otherX + directionY * otherY + directionZ * otherZ) * inverse;
		const distance = (acX * otherX + acY * otherY + acZ * otherZ) * inverse;
		if (v >= 0 && u + v <= 1 && distance >= 0 && distance < hit.distance && (!accepts || accepts(triangle))) {
			hit.triangle = triangle;
			hit.distance = distance;
			hit.u = u;
			hit.v = v;
		}
	}

	/** Visits all triangles whose node overlaps a box; some of them may miss it. */
	visitBox(low: ArrayLike<number>, high: ArrayLike<number>, visit: (triangle: number) => void): void {
		const bounds = this._bounds;
		const pending = [0];
		for (let node = pending.pop(); node !== undefined; node = pending.pop()) {
			const at = node * 6;
			if (
				bounds[at]! > high[0]! ||
				bounds[at + 1]! > high[1]! ||
				bounds[at + 2]! > high[2]! ||
				bounds[at + 3]! < low[0]! ||
				bounds[at + 4]! < low[1]! ||
				bounds[at + 5]! < low[2]!
			) {
				continue;
			}
			const first = this._first[node]!;
			for (let index = first; index < first + this._count[node]!; index++) {
				visit(this._order[index]!);
			}
			if (this._count[node] === 0 && this._nodeCount > 1) {
				pending.push(first, first + 1);
			}
		}
	}
}
