import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";

/** The triangles of a ground, sorted into cells seen from above, so that a height is found without looking at all of them. */
export class GroundHeights {
	private readonly _low = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
	private readonly _size: number[];
	private readonly _cells: number;
	/** For each cell the vertex offsets (three each) of the triangles that touch it. */
	private readonly _triangles: number[][];

	constructor(
		private readonly _positions: Float32Array,
		indices: Uint32Array | null,
	) {
		const vertexIndices = indices ?? Uint32Array.from({ length: _positions.length / 3 }, (_, vertex) => vertex);
		const high = [Number.NEGATIVE_INFINITY, Number.NEGATIVE_INFINITY];
		for (let at = 0; at < _positions.length; at++) {
			if (at % 3 !== 1) {
				const axis = at % 3 === 0 ? 0 : 1;
				this._low[axis] = Math.min(this._low[axis]!, _positions[at]!);
				high[axis] = Math.max(high[axis]!, _positions[at]!);
			}
		}
		this._cells = Math.max(1, Math.min(512, Math.floor(Math.sqrt(vertexIndices.length / 6))));
		this._size = [(high[0]! - this._low[0]!) / this._cells || 1, (high[1]! - this._low[1]!) / this._cells || 1];
		this._triangles = Array.from({ length: this._cells ** 2 }, () => []);
		for (let at = 0; at + 2 < vertexIndices.length; at += 3) {
			this._sortIn(vertexIndices[at]! * 3, vertexIndices[at + 1]! * 3, vertexIndices[at + 2]! * 3);
		}
	}

	private _cellAt(value: number, axis: 0 | 1): number {
		return Math.min(this._cells - 1, Math.max(0, Math.floor((value - this._low[axis]!) / this._size[axis]!)));
	}

	private _sortIn(a: number, b: number, c: number): void {
		const p = this._positions;
		const [ax, bx, cx] = [p[a]!, p[b]!, p[c]!];
		const [az, bz, cz] = [p[a + 2]!, p[b + 2]!, p[c + 2]!];
		const [fromX, toX] = [this._cellAt(Math.min(ax, bx, cx), 0), this._cellAt(Math.max(ax, bx, cx), 0)];
		const [fromZ, toZ] = [this._cellAt(Math.min(az, bz, cz), 1), this._cellAt(Math.max(az, bz, cz), 1)];
		for (let z = fromZ; z <= toZ; z++) {
			for (let x = fromX; x <= toX; x++) {
				this._triangles[z * this._cells + x]!.push(a, b, c);
			}
		}
	}

	/** World height at a point of the world; null beside the ground. A ground that lies tilted has none. */
	heightAt(worldX: number, worldZ: number, world: Matrix): number | null {
		const position = Vector3.TransformPoint(new Vector3(worldX, 0, worldZ), world.invertToRef(inverse));
		const p = this._positions;
		const indices = this._triangles[this._cellAt(position.z, 1) * this._cells + this._cellAt(position.x, 0)]!;
		for (let at = 0; at < indices.length; at += 3) {
			const [a, b, c] = [indices[at]!, indices[at + 1]!, indices[at + 2]!];
			const [abX, abZ, acX, acZ] = [p[b]! - p[a]!, p[b + 2]! - p[a + 2]!, p[c]! - p[a]!, p[c + 2]! - p[a + 2]!];
			const area = abX * acZ - abZ * acX;
			const [x, z] = [position.x - p[a]!, position.z - p[a + 2]!];
			const toB = (x * acZ - z * acX) / area;
			const toC = (abX * z - abZ * x) / area;
			// A small tolerance, so that no point falls between two triangles.
			if (toB >= -1e-6 && toC >= -1e-6 && toB + toC <= 1 + 1e-6) {
				const height = p[a + 1]! + toB * (p[b + 1]! - p[a + 1]!) + toC * (p[c + 1]! - p[a + 1]!);
				return Vector3.TransformPoint(new Vector3(position.x, height, position.z), world).y;
			}
		}
		return null;
	}
}

const inverse = new Matrix();
