import { type AbstractMesh, type Matrix, Mesh } from "korvale";

/** A mesh that stands for another: a coarser one in its place. */
export interface PlacedMesh {
	mesh: AbstractMesh;
	place: Matrix;
}

export interface WorldTriangles {
	positions: Float32Array;
	indices: Uint32Array;
}

/** Everywhere that a mesh stands: thin instances are many in one. */
function getPlaces(source: AbstractMesh | PlacedMesh): Matrix[] {
	const { mesh, place } = "place" in source ? source : { mesh: source, place: source.computeWorldMatrix(true) };
	const thin = mesh instanceof Mesh ? mesh.thinInstanceGetWorldMatrices() : [];
	return thin.length > 0 ? thin.map((matrix) => matrix.multiply(place)) : [place];
}

/**
 * All triangles of the meshes in world space. The engine winds them clockwise, the navigation library wants those that one
 * can stand on the other way round; a mirrored mesh has turned them already.
 */
export function getWorldTriangles(
	meshes: readonly (AbstractMesh | PlacedMesh)[],
	{ doNotReverseIndices = false }: { doNotReverseIndices?: boolean | undefined } = {},
): WorldTriangles {
	const parts = meshes.flatMap((source) => {
		const mesh = "place" in source ? source.mesh : source;
		const positions = mesh.getVerticesData("position");
		const indices = mesh.getIndices();
		return positions && indices?.length ? getPlaces(source).map((place) => ({ positions, indices, place })) : [];
	});
	const count = (key: "positions" | "indices") => parts.reduce((sum, part) => sum + part[key].length, 0);
	const all: WorldTriangles = { positions: new Float32Array(count("positions")), indices: new Uint32Array(count("indices")) };
	let vertex = 0;
	let corner = 0;
	for (const { positions, indices, place } of parts) {
		const first = vertex / 3;
		const m = place.m;
		for (let i = 0; i < positions.length; i += 3, vertex += 3) {
			const x = positions[i]!;
			const y = positions[i + 1]!;
			const z = positions[i + 2]!;
			all.positions[vertex] = x * m[0]! + y * m[4]! + z * m[8]! + m[12]!;
			all.positions[vertex + 1] = x * m[1]! + y * m[5]! + z * m[9]! + m[13]!;
			all.positions[vertex + 2] = x * m[2]! + y * m[6]! + z * m[10]! + m[14]!;
		}
		const isTurned = place.determinant() < 0 !== doNotReverseIndices;
		const second = isTurned ? 1 : 2;
		const third = isTurned ? 2 : 1;
		for (let i = 0; i + 2 < indices.length; i += 3, corner += 3) {
			all.indices[corner] = indices[i]! + first;
			all.indices[corner + 1] = indices[i + second]! + first;
			all.indices[corner + 2] = indices[i + third]! + first;
		}
	}
	return all;
}
