/*
 * Merges meshes into one list of positions and one of indices in world space, which the generators
 * take as input. Each mesh gives one part for each of its transforms; the parts are counted first,
 * so that both arrays can be allocated at full length, and then written one after the other.
 */
import { type AbstractMesh, type Matrix, Mesh } from "korvale";

/** A mesh that stands for another: a coarser one instead of it. */
export interface MeshInWorld {
	mesh: AbstractMesh;
	transform: Matrix;
}

export interface WorldTriangles {
	positions: Float32Array;
	indices: Uint32Array;
}

/** World matrices of all instances: thin instances are many in one mesh. */
function getTransforms(source: AbstractMesh | MeshInWorld): Matrix[] {
	const { mesh, transform } = "transform" in source ? source : { mesh: source, transform: source.computeWorldMatrix(true) };
	const thin = mesh instanceof Mesh ? mesh.thinInstanceGetWorldMatrices() : [];
	// Vectors are multiplied from the left, so the instance's own matrix applies first and that of
	// the mesh after it.
	return thin.length > 0 ? thin.map((matrix) => matrix.multiply(transform)) : [transform];
}

/**
 * All triangles of the meshes in world space. The engine winds them clockwise, Recast wants walkable ones
 * counterclockwise; a mirrored mesh has reversed them already, and so has one with reversed faces.
 */
export function getWorldTriangles(
	meshes: readonly (AbstractMesh | MeshInWorld)[],
	{ doNotReverseIndices = false }: { doNotReverseIndices?: boolean | undefined } = {},
): WorldTriangles {
	const parts = meshes.flatMap((source) => {
		const mesh = "transform" in source ? source.mesh : source;
		const positions = mesh.getVerticesData("position", false);
		const indices = mesh.getIndices();
		const isReversed = mesh.hasReversedFaces !== doNotReverseIndices;
		// Meshes without positions or indices add nothing. Instances share the source arrays,
		// which are only read.
		return positions && indices?.length ? getTransforms(source).map((transform) => ({ positions, indices, isReversed, transform })) : [];
	});
	const count = (key: "positions" | "indices") => parts.reduce((sum, part) => sum + part[key].length, 0);
	const all: WorldTriangles = { positions: new Float32Array(count("positions")), indices: new Uint32Array(count("indices")) };
	let vertex = 0;
	let corner = 0;
	for (const { positions, indices, isReversed, transform } of parts) {
		writeTransformed(positions, transform, all.positions, vertex);
		// Two reversals cancel out: a mirrored mesh with reversed faces is swapped like a plain
		// one. With `doNotReverseIndices`, a plain mesh keeps its order.
		const isTurned = transform.determinant() < 0 !== isReversed;
		// `vertex` counts numbers, not vertices: after a part with 24 vertices it is 72, and the
		// next part's indices go up by 24.
		writeTriangles(indices, isTurned, vertex / 3, all.indices, corner);
		vertex += positions.length;
		corner += indices.length;
	}
	return all;
}

function writeTransformed(positions: ArrayLike<number>, { m }: Matrix, target: Float32Array, start: number): void {
	// The gaps skip the fourth number of each row; the last row holds the translation.
	const [ax = 0, ay = 0, az = 0, , bx = 0, by = 0, bz = 0, , cx = 0, cy = 0, cz = 0, , dx = 0, dy = 0, dz = 0] = m;
	for (let i = 0; i + 2 < positions.length; i += 3) {
		const x = positions[i]!;
		const y = positions[i + 1]!;
		const z = positions[i + 2]!;
		target[start + i] = x * ax + y * bx + z * cx + dx;
		target[start + i + 1] = x * ay + y * by + z * cy + dy;
		target[start + i + 2] = x * az + y * bz + z * cz + dz;
	}
}

function writeTriangles(indices: ArrayLike<number>, isTurned: boolean, first: number, target: Uint32Array, start: number): void {
	// Without a turn, corners 0, 1, 2 are written as 0, 2, 1.
	const second = isTurned ? 1 : 2;
	const third = isTurned ? 2 : 1;
	for (let i = 0; i + 2 < indices.length; i += 3) {
		target[start + i] = indices[i]! + first;
		target[start + i + 1] = indices[i + second]! + first;
		target[start + i + 2] = indices[i + third]! + first;
	}
}
