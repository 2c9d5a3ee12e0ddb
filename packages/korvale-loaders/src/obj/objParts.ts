import { computeNormals } from "korvale/normals";
import { type GrowingArray, growingFloats, growingInts } from "../growingArray.ts";
import { mirrorZ } from "../mirrorZ.ts";

export type Shape = "faces" | "lines" | "points";

/** What one object shows with one material, ready for the engine. */
export interface ObjPart {
	name: string;
	material: string | null;
	shape: Shape;
	isFlat: boolean;
	positions: Float32Array;
	uvs: Float32Array | null;
	normals: Float32Array | null;
	colors: Float32Array | null;
	indices: Uint32Array;
}

/** The file's own lists of numbers, which faces refer to. */
export class ObjNumbers {
	readonly positions = growingFloats();
	readonly uvs = growingFloats();
	readonly normals = growingFloats();
	/** Three for each position, once one of them has a colour. */
	readonly colors = growingFloats();

	/** Entries count from 1, or back from the last with negative numbers. Returns the index in the list, from 0. */
	find(kind: "positions" | "uvs" | "normals", entry: number, line: number): number {
		const count = this[kind].length / (kind === "uvs" ? 2 : 3);
		const index = entry < 0 ? count + entry : entry - 1;
		if (index < 0 || index >= count) {
			throw new Error(`line ${line} refers to entry ${entry} of its ${kind}, of which there are ${count}`);
		}
		return index;
	}
}

export const nothing = -1;
/** Numbers of an entry in the list of known vertices: the next one at the same position, part, uv, normal, vertex. */
const knownSize = 5;

/** Face vertices of one part that agree in all their numbers become one vertex. */
export class KnownVertices {
	/** For each position, its latest entry. */
	private readonly _first = growingInts();
	private readonly _entries = growingInts();

	/** The vertex that is known for these numbers; `vertex` itself when there is none. */
	find(part: number, position: number, uv: number, normal: number, vertex: number): number {
		while (this._first.length <= position) {
			this._first.push(nothing);
		}
		const entries = this._entries;
		for (let at = this._first.data[position]!; at !== nothing; at = entries.data[at]!) {
			if (entries.data[at + 1] === part && entries.data[at + 2] === uv && entries.data[at + 3] === normal) {
				return entries.data[at + 4]!;
			}
		}
		entries.reserve(knownSize);
		const at = entries.length;
		entries.data[at] = this._first.data[position]!;
		entries.data[at + 1] = part;
		entries.data[at + 2] = uv;
		entries.data[at + 3] = normal;
		entries.data[at + 4] = vertex;
		entries.length += knownSize;
		this._first.data[position] = at;
		return vertex;
	}
}

export class PartBuilder {
	isSmooth = false;
	/** Position, uv and normal of each vertex. */
	private readonly _vertices = growingInts();
	private readonly _indices = growingInts();
	private _hasUvs = false;
	private _hasAllNormals = true;

	constructor(
		readonly number: number,
		readonly name: string,
		readonly material: string | null,
		readonly shape: Shape,
	) {}

	addVertex(known: KnownVertices, position: number, uv: number, normal: number): number {
		const count = this._vertices.length / 3;
		const vertex = known.find(this.number, position, uv, normal, count);
		if (vertex === count) {
			this._vertices.push(position);
			this._vertices.push(uv);
			this._vertices.push(normal);
			this._hasUvs ||= uv !== nothing;
			this._hasAllNormals &&= normal !== nothing;
		}
		return vertex;
	}

	get hasContent(): boolean {
		return this._indices.length > 0;
	}

	addIndex(vertex: number): void {
		this._indices.push(vertex);
	}

	private _gather(source: GrowingArray<Float32Array>, index: 0 | 1 | 2, size: number): Float32Array {
		const count = this._vertices.length / 3;
		const [vertices, from, values] = [this._vertices.data, source.data, new Float32Array(count * size)];
		for (let vertex = 0; vertex < count; vertex++) {
			const at = vertices[vertex * 3 + index]! * size;
			for (let value = 0; at >= 0 && value < size; value++) {
				values[vertex * size + value] = from[at + value]!;
			}
		}
		return values;
	}

	/** Positions that came without a colour are white. */
	private _gatherColors(source: ObjNumbers): Float32Array {
		const values = this._gather(source.colors, 0, 3);
		const colors = new Float32Array((values.length / 3) * 4).fill(1);
		for (let vertex = 0; vertex < values.length / 3; vertex++) {
			colors.set(values.subarray(vertex * 3, vertex * 3 + 3), vertex * 4);
		}
		return colors;
	}

	finish(source: ObjNumbers): ObjPart {
		const { name, material, shape } = this;
		const positions = mirrorZ(this._gather(source.positions, 0, 3));
		const indices = Uint32Array.from(this._indices.data.subarray(0, this._indices.length));
		let normals: Float32Array | null = null;
		if (this._hasAllNormals) {
			normals = mirrorZ(this._gather(source.normals, 2, 3));
		} else if (shape === "faces") {
			normals = new Float32Array(positions.length);
			computeNormals(positions, indices, normals);
		}
		return {
			name,
			material,
			shape,
			isFlat: !this._hasAllNormals && !this.isSmooth,
			positions,
			uvs: this._hasUvs ? this._gather(source.uvs, 1, 2) : null,
			normals,
			colors: source.colors.length > 0 ? this._gatherColors(source) : null,
			indices,
		};
	}
}
