import { type FloatArray, type GroundMesh, type IndicesArray, VertexBuffer, VertexData } from "korvale";

export interface SmoothGroundOptions {
	ground: GroundMesh;
	/** Cells of the grid along one side. */
	subdivisions: number;
	/** How often to smooth. */
	smoothFactor: number;
	/** Arrays that are not in the ground yet; the ground's own are taken, and written back, for those left out. */
	positions?: FloatArray;
	indices?: IndicesArray;
	normals?: FloatArray;
}

/** Evens out the heights of a ground: each becomes the mean of its neighbours. The border keeps its heights. */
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

/** In place: a neighbour that was visited before counts with its new height. */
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
