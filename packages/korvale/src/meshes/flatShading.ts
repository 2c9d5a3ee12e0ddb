/*
 * Turns smooth shading into flat shading by changing the vertex data in place. Every corner of a
 * triangle first gets its own copy of all vertex values, then the normals are computed anew. As no
 * vertex is shared by then, no normal can blend neighbouring faces. Data without positions or
 * indices stays as it is.
 */
import { computeNormals } from "./normals.ts";
import { elementSizeOf, vertexKinds } from "./vertexBuffer.ts";
import type { VertexData } from "./vertexData.ts";

/** Unshares the vertices, so that each triangle has three of its own. */
function separateTriangles(data: VertexData): void {
	const { indices, positions } = data;
	if (!indices || !positions) {
		return;
	}
	const vertexCount = positions.length / 3;
	for (const { kind, field } of vertexKinds) {
		const from = data[field];
		if (!from) {
			continue;
		}
		const size = elementSizeOf(kind, from.length, vertexCount);
		const to = new Float32Array(indices.length * size);
		for (let vertex = 0; vertex < indices.length; vertex++) {
			for (let part = 0; part < size; part++) {
				to[vertex * size + part] = from[indices[vertex]! * size + part]!;
			}
		}
		data[field] = to;
	}
	// Corners are now stored in drawing order: a square of 4 vertices and 6 indices becomes 6
	// vertices with indices 0 to 5.
	data.indices = Uint32Array.from(indices, (_, vertex) => vertex);
}

/** Gives each triangle one even normal. */
export function flattenFaces(data: VertexData, areReversed: boolean): void {
	separateTriangles(data);
	if (data.positions && data.indices) {
		data.normals = new Float32Array(data.positions.length);
		computeNormals(data.positions, data.indices, data.normals, areReversed);
	}
}
