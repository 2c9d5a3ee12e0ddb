import type { FloatArray, IndicesArray } from "../misc/plainRecord.ts";

/**
 * Seen from its front, the vertices a, b, c of a triangle are in counterclockwise order on the screen. In a left-handed
 * coordinate system, its normal is therefore (a − b) × (c − b). With `areReversed` (see `AbstractMesh.hasReversedFaces`), the
 * order is clockwise.
 */
export function computeNormals(positions: FloatArray, indices: IndicesArray, normals: FloatArray, areReversed = false): void {
	for (let at = 0; at < normals.length; at++) {
		normals[at] = 0;
	}
	for (let vertex = 0; vertex + 2 < indices.length; vertex += 3) {
		const a = indices[vertex]! * 3;
		const b = indices[vertex + 1]! * 3;
		const c = indices[vertex + 2]! * 3;
		const ux = positions[a]! - positions[b]!;
		const uy = positions[a + 1]! - positions[b + 1]!;
		const uz = positions[a + 2]! - positions[b + 2]!;
		const vx = positions[c]! - positions[b]!;
		const vy = positions[c + 1]! - positions[b + 1]!;
		const vz = positions[c + 2]! - positions[b + 2]!;
		// Not normalized: its length is twice the area of the triangle, which is used as the weight.
		const x = uy * vz - uz * vy;
		const y = uz * vx - ux * vz;
		const z = ux * vy - uy * vx;
		for (const at of [a, b, c]) {
			normals[at] = normals[at]! + x;
			normals[at + 1] = normals[at + 1]! + y;
			normals[at + 2] = normals[at + 2]! + z;
		}
	}
	for (let at = 0; at + 2 < normals.length; at += 3) {
		const length = (Math.hypot(normals[at]!, normals[at + 1]!, normals[at + 2]!) || 1) * (areReversed ? -1 : 1);
		normals[at] = normals[at]! / length;
		normals[at + 1] = normals[at + 1]! / length;
		normals[at + 2] = normals[at + 2]! / length;
	}
}
