// The two surfaces that most shapes consist of. Their front is right by construction: seen from it, u runs to the right
// and v runs up.

import { reverseTriangles, VertexData } from "../vertexData.ts";

/** A whole number of parts from whatever a caller gives: 2.3 segments are 2. */
export function countOf(value: number | null | undefined, usual: number, min = 1): number {
	return Number.isFinite(value) ? Math.max(min, Math.floor(value as number)) : usual; // a finite value is a number
}

/** `Mesh.FRONTSIDE` 0 or `Mesh.BACKSIDE` 1: the back side is the same shape seen from inside. */
export function orient(data: VertexData, sideOrientation: number | undefined): VertexData {
	if (sideOrientation === 1) {
		data.indices = data.indices ? reverseTriangles(data.indices) : null;
		data.normals = data.normals ? Float32Array.from(data.normals, (value) => -value) : null;
	}
	return data;
}

/** Writes one vertex at (u, v), each from 0 to 1, with `writer.add`. */
export type GridVertexFunction = (u: number, v: number, writer: VertexWriter) => void;

export class VertexWriter {
	readonly positions: Float32Array;
	readonly normals: Float32Array;
	readonly uvs: Float32Array;
	private _next = 0;

	constructor(count: number) {
		this.positions = new Float32Array(count * 3);
		this.normals = new Float32Array(count * 3);
		this.uvs = new Float32Array(count * 2);
	}

	add(x: number, y: number, z: number, normalX: number, normalY: number, normalZ: number, u: number, v: number): void {
		const at = this._next * 3;
		this.positions[at] = x;
		this.positions[at + 1] = y;
		this.positions[at + 2] = z;
		const length = Math.hypot(normalX, normalY, normalZ) || 1;
		this.normals[at] = normalX / length;
		this.normals[at + 1] = normalY / length;
		this.normals[at + 2] = normalZ / length;
		this.uvs[this._next * 2] = u;
		this.uvs[this._next * 2 + 1] = v;
		this._next++;
	}

	toVertexData(indices: Uint32Array): VertexData {
		const data = new VertexData();
		data.positions = this.positions;
		data.normals = this.normals;
		data.uvs = this.uvs;
		data.indices = indices;
		return data;
	}
}

/** Triangles of a grid of vertices that stand row by row, from the bottom up. `hasRow` leaves out the strip above a row. */
function gridIndices(columns: number, rows: number, hasRow?: (row: number) => boolean): Uint32Array {
	const indices = new Uint32Array(columns * rows * 6);
	let at = 0;
	for (let row = 0; row < rows; row++) {
		if (hasRow && !hasRow(row)) {
			continue;
		}
		for (let column = 0; column < columns; column++) {
			const low = row * (columns + 1) + column;
			const high = low + columns + 1;
			indices[at++] = low;
			indices[at++] = low + 1;
			indices[at++] = high + 1;
			indices[at++] = low;
			indices[at++] = high + 1;
			indices[at++] = high;
		}
	}
	return indices.subarray(0, at).slice();
}

/** A grid of columns × rows cells. */
export function buildGrid(columns: number, rows: number, writeVertex: GridVertexFunction): VertexData {
	const writer = new VertexWriter((columns + 1) * (rows + 1));
	for (let row = 0; row <= rows; row++) {
		for (let column = 0; column <= columns; column++) {
			writeVertex(column / columns, row / rows, writer);
		}
	}
	return writer.toVertexData(gridIndices(columns, rows));
}

/** A point of an outline that is revolved about the y axis. */
export interface OutlinePoint {
	radius: number;
	y: number;
	normalRadius: number;
	normalY: number;
	v: number;
	/** The first point of a new piece: nothing joins it to the one before. */
	isBreak?: boolean;
	/** On a flat end: the texture lies on it as a disc. */
	discRadius?: number;
}

/** Points on a circle about (0, `centerY`), from one angle to another, counted from the level upwards. */
export function arc(centerY: number, radius: number, from: number, to: number, steps: number, fromV: number, toV: number): OutlinePoint[] {
	return Array.from({ length: steps + 1 }, (_, step) => {
		const angle = from + ((to - from) * step) / steps;
		// The poles lie exactly on the axis.
		const cosine = Math.abs(Math.abs(angle) - Math.PI / 2) < 1e-9 ? 0 : Math.cos(angle);
		const sine = Math.sin(angle);
		return {
			radius: radius * cosine,
			y: centerY + radius * sine,
			normalRadius: cosine,
			normalY: sine,
			v: fromV + ((toV - fromV) * step) / steps,
		};
	});
}

/** Revolves an outline, given from the bottom up along the outer side, about the y axis. */
export function buildLathe(outline: OutlinePoint[], tessellation: number): VertexData {
	const writer = new VertexWriter(outline.length * (tessellation + 1));
	for (const point of outline) {
		for (let column = 0; column <= tessellation; column++) {
			const u = column / tessellation;
			// The middle of the texture faces -z, where a new camera stands. The last column closes the seam exactly.
			const angle = (column === tessellation ? -0.5 : u - 0.5) * 2 * Math.PI;
			const [sine, cosine] = [Math.sin(angle), -Math.cos(angle)];
			const disc = point.discRadius ? point.radius / point.discRadius / 2 : 0;
			writer.add(
				point.radius * sine,
				point.y,
				point.radius * cosine,
				point.normalRadius * sine,
				point.normalY,
				point.normalRadius * cosine,
				point.discRadius ? 0.5 + disc * sine : u,
				point.discRadius ? 0.5 + disc * cosine * Math.sign(point.normalY) : point.v,
			);
		}
	}
	return writer.toVertexData(
		dropFlatTriangles(
			gridIndices(tessellation, outline.length - 1, (row) => !outline[row + 1]!.isBreak),
			outline,
			tessellation + 1,
		),
	);
}

/** At the poles one triangle of each cell has no area. */
function dropFlatTriangles(indices: Uint32Array, outline: OutlinePoint[], rowLength: number): Uint32Array {
	const isPole = outline.map((point) => Math.abs(point.radius) < 1e-12);
	if (!isPole.includes(true)) {
		return indices;
	}
	const kept = new Uint32Array(indices.length);
	let length = 0;
	for (let at = 0; at < indices.length; at += 3) {
		let onPole = 0;
		for (let corner = at; corner < at + 3; corner++) {
			onPole += isPole[Math.floor(indices[corner]! / rowLength)] ? 1 : 0;
		}
		if (onPole < 2) {
			kept.set(indices.subarray(at, at + 3), length);
			length += 3;
		}
	}
	return kept.slice(0, length);
}
