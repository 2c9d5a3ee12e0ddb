import { type FloatArray, type GroundMesh, type IndicesArray, VertexBuffer, VertexData } from "korvale";

export interface SmoothGroundOptions {
	ground: GroundMesh;
	/** Cells of the grid along one side. */
	subdivisions: number;
	/** The number of smoothing passes. */
	smoothFactor: number;
	/** Arrays that aren't part of the ground yet. For those left out, the ground's own arrays are read and updated. */
	positions?: FloatArray;
	indices?: IndicesArray;
	normals?: FloatArray;
}

/** Smooths the heights of a ground: each becomes the average of its neighbours. The border stays the same. */
export function smoothGroundGeometry({ ground, subdivisions, smoothFactor, ...given }: SmoothGroundOptions): void {
	const positions = given.positions ?? ground.getVerticesData(VertexBuffer.PositionKind);
	if (!positions) {
		return;
	}
	for (let pass = 0; pass < smoothFactor; pass++) {
		smoothOnce(positions, subdivisions + 1);
	}
	if (!given.positions) {
		ground.setVerticesData(VertexBuffer.PositionKind, positions, false);
	}

	const indices = given.indices ?? ground.getIndices();
	const normals = given.normals ?? ground.getVerticesData(VertexBuffer.NormalKind);
	if (indices && normals) {
		VertexData.ComputeNormals(positions, indices, normals);
		if (!given.normals) {
			ground.setVerticesData(VertexBuffer.NormalKind, normals, false);
		}
	}
}

/** In place: neighbours that were visited before count with their new heights. */
function smoothOnce(positions: FloatArray, rowLength: number) {
	const height = (vertex: number) => positions[vertex * 3 + 1]!;
	const rows = Math.floor(positions.length / 3 / rowLength);
	for (let row = 1; row < rows - 1; row++) {
		for (let column = 1; column < rowLength - 1; column++) {
			const vertex = row * rowLength + column;
			positions[vertex * 3 + 1] = (height(vertex - 1) + height(vertex + 1) + height(vertex - rowLength) + height(vertex + rowLength)) / 4;
		}
	}
}
