import type { Matrix } from "../maths/matrix.ts";
import type { FloatArray, IndicesArray } from "../misc/plainRecord.ts";
import type { Geometry } from "./geometry.ts";
import type { Mesh } from "./mesh.ts";
import { computeNormals } from "./normals.ts";
import { elementSizeOf, type VertexField, vertexKinds } from "./vertexBuffer.ts";

/** Vertex arrays on their own: what builders make, loaders fill and tools change before a geometry takes it. */
export class VertexData implements Record<VertexField, FloatArray | null> {
	positions: FloatArray | null = null;
	normals: FloatArray | null = null;
	tangents: FloatArray | null = null;
	uvs: FloatArray | null = null;
	uvs2: FloatArray | null = null;
	uvs3: FloatArray | null = null;
	uvs4: FloatArray | null = null;
	uvs5: FloatArray | null = null;
	uvs6: FloatArray | null = null;
	colors: FloatArray | null = null;
	matricesIndices: FloatArray | null = null;
	matricesWeights: FloatArray | null = null;
	matricesIndicesExtra: FloatArray | null = null;
	matricesWeightsExtra: FloatArray | null = null;
	indices: IndicesArray | null = null;

	/** Replaces all vertex data of the mesh's geometry; a mesh without geometry gets one of its own. */
	applyToMesh(mesh: Mesh, updatable = false): this {
		mesh.setAllVerticesData(this, updatable);
		return this;
	}

	applyToGeometry(geometry: Geometry, updatable = false): this {
		geometry.setAllVerticesData(this, updatable);
		return this;
	}

	static ExtractFromMesh(mesh: Mesh, copy = true): VertexData {
		return mesh.geometry ? VertexData.ExtractFromGeometry(mesh.geometry, copy) : new VertexData();
	}

	static ExtractFromGeometry(geometry: Geometry, copy = true): VertexData {
		const data = new VertexData();
		for (const { kind, field } of vertexKinds) {
			data[field] = geometry.getVerticesData(kind, copy);
		}
		const indices = geometry.getIndices();
		data.indices = copy && indices ? indices.slice() : indices;
		return data;
	}

	/** Writes normals for these triangles into `normals`: at each vertex the mean of its faces, larger faces counting more. */
	static ComputeNormals(positions: FloatArray, indices: IndicesArray, normals: FloatArray): void {
		computeNormals(positions, indices, normals);
	}

	/** Moves the vertices. A mirroring matrix also reverses the triangles, so that their front stays outside. */
	transform(matrix: Matrix): this {
		const isMirrored = matrix.determinant() < 0;
		if (this.positions) {
			this.positions = transformPoints(this.positions, matrix);
		}
		if (this.normals) {
			// Normals transform by the inverse transpose, else uneven scaling would tilt them wrongly.
			this.normals = transformDirections(this.normals, matrix.inverse().transpose(), 3);
		}
		if (this.tangents) {
			const size = elementSizeOf("tangent", this.tangents.length, (this.positions?.length ?? 0) / 3);
			this.tangents = transformDirections(this.tangents, matrix, size);
			for (let at = 3; isMirrored && size === 4 && at < this.tangents.length; at += 4) {
				this.tangents[at] = -this.tangents[at]!;
			}
		}
		if (isMirrored && this.indices) {
			this.indices = reverseTriangles(this.indices);
		}
		return this;
	}

	/** Appends others. A kind that some of them lack is filled up: with computed normals, white for colours, 0 for all else. */
	merge(others: VertexData[]): this {
		const all = [this, ...others] as VertexData[];
		if (all.some((data) => data.normals)) {
			for (const data of all) {
				data._addMissingNormals();
			}
		}
		const counts = all.map((data) => (data.positions?.length ?? 0) / 3);
		const total = counts.reduce((sum, count) => sum + count, 0);
		const merged: Partial<Record<VertexField, Float32Array>> = {};
		for (const { kind, field } of vertexKinds) {
			const sizes = all.flatMap((data, index) => (data[field]?.length ? [elementSizeOf(kind, data[field].length, counts[index]!)] : []));
			if (sizes.length === 0) {
				continue;
			}
			const size = Math.max(...sizes);
			const joined = new Float32Array(total * size).fill(kind === "color" ? 1 : 0);
			let start = 0;
			for (const [index, data] of all.entries()) {
				copyElements(data[field], joined, start, counts[index]!, size, kind);
				start += counts[index]! * size;
			}
			merged[field] = joined;
		}
		const indices = joinIndices(all, counts);
		Object.assign(this, merged);
		this.indices = indices;
		return this;
	}

	private _addMissingNormals(): void {
		if (!this.normals && this.positions && this.indices) {
			this.normals = new Float32Array(this.positions.length);
			computeNormals(this.positions, this.indices, this.normals);
		}
	}

	/** Data of a right-handed program (or back): mirrors z and reverses each triangle. */
	toLeftHanded(): this {
		for (const array of [this.positions, this.normals]) {
			for (let at = 2; array && at < array.length; at += 3) {
				array[at] = -array[at]!;
			}
		}
		if (this.indices) {
			this.indices = reverseTriangles(this.indices);
		}
		return this;
	}
}

function copyElements(from: FloatArray | null, to: Float32Array, start: number, count: number, size: number, kind: string): void {
	if (!from?.length) {
		return;
	}
	const ownSize = elementSizeOf(kind, from.length, count);
	if (ownSize === size) {
		to.set(from, start);
		return;
	}
	for (let vertex = 0; vertex < count; vertex++) {
		for (let part = 0; part < size; part++) {
			to[start + vertex * size + part] = part < ownSize ? from[vertex * ownSize + part]! : 1;
		}
	}
}

function joinIndices(all: VertexData[], counts: number[]): Uint32Array {
	const joined = new Uint32Array(all.reduce((sum, data, index) => sum + (data.indices?.length ?? counts[index]!), 0));
	let at = 0;
	let firstVertex = 0;
	for (const [index, data] of all.entries()) {
		const count = data.indices?.length ?? counts[index]!;
		for (let own = 0; own < count; own++) {
			joined[at++] = firstVertex + (data.indices ? data.indices[own]! : own);
		}
		firstVertex += counts[index]!;
	}
	return joined;
}

/** The same triangles with their front on the other side; a new array. */
export function reverseTriangles(indices: IndicesArray): Uint32Array {
	const reversed = Uint32Array.from(indices);
	for (let at = 0; at + 2 < reversed.length; at += 3) {
		const first = reversed[at]!;
		reversed[at] = reversed[at + 2]!;
		reversed[at + 2] = first;
	}
	return reversed;
}

function transformPoints(points: FloatArray, matrix: Matrix): Float32Array {
	const { m } = matrix;
	const result = new Float32Array(points.length);
	for (let at = 0; at + 2 < points.length; at += 3) {
		const x = points[at]!;
		const y = points[at + 1]!;
		const z = points[at + 2]!;
		result[at] = x * m[0]! + y * m[4]! + z * m[8]! + m[12]!;
		result[at + 1] = x * m[1]! + y * m[5]! + z * m[9]! + m[13]!;
		result[at + 2] = x * m[2]! + y * m[6]! + z * m[10]! + m[14]!;
	}
	return result;
}

/** Unit directions; numbers after the third of each element are kept. */
function transformDirections(directions: FloatArray, matrix: Matrix, size: number): Float32Array {
	const { m } = matrix;
	const result = Float32Array.from(directions);
	for (let at = 0; at + 2 < directions.length; at += size) {
		const x = directions[at]!;
		const y = directions[at + 1]!;
		const z = directions[at + 2]!;
		const newX = x * m[0]! + y * m[4]! + z * m[8]!;
		const newY = x * m[1]! + y * m[5]! + z * m[9]!;
		const newZ = x * m[2]! + y * m[6]! + z * m[10]!;
		const length = Math.sqrt(newX * newX + newY * newY + newZ * newZ) || 1;
		result[at] = newX / length;
		result[at + 1] = newY / length;
		result[at + 2] = newZ / length;
	}
	return result;
}
