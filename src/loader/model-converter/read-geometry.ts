/*
 * Packs the meshes of a node into shared vertex and index arrays and mirrors them along z on the
 * way. The arrays are sized first, then filled mesh by mesh, while two running offsets say where
 * the next one starts. The resulting parts also tell readSkin where the vertices of each mesh lie,
 * so the skin has to be read last. Faces and bones count vertices from the start of their own
 * mesh, so those numbers are shifted by that offset.
 */
import type { AssimpMesh } from "./document.ts";
import { assimpMatrixToKorvale, number } from "./left-handed.ts";
import type { ConvertedGeometry, ConvertedPart, ConvertedSkin } from "./model.ts";

const influences = 4;

/** Combines the meshes of one node to one geometry, with a part for each. */
export function readGeometry(meshes: readonly AssimpMesh[], findNode: (name: string) => number | undefined): ConvertedGeometry {
	const vertexCount = meshes.reduce((sum, { vertices }) => sum + vertices.length / 3, 0);
	// Filtered before the index array is created, so that its length matches what is written. An
	// index is checked against its own mesh; otherwise it could reach into the vertices of the
	// next one.
	const triangles = meshes.map(({ faces, vertices }) => {
		const isValid = (index: number) => Number.isInteger(index) && index >= 0 && index < vertices.length / 3;
		return faces.filter((face) => face.length === 3 && face.every(isValid)); // points and lines aren't drawn
	});
	const indices = new Uint32Array(triangles.reduce((sum, { length }) => sum + length * 3, 0));
	const positions = new Float32Array(vertexCount * 3);
	// One mesh without usable normals drops them for the whole geometry, as the array can't be
	// filled in part.
	const normals = meshes.every(hasNormals) ? new Float32Array(vertexCount * 3) : null;
	// As many sets as the mesh with the most has. Meshes with fewer leave zeros in the rest.
	const uvs = Array.from(
		{ length: Math.max(0, ...meshes.map(({ texturecoords }) => texturecoords?.length ?? 0)) },
		() => new Float32Array(vertexCount * 2),
	);
	// Filled with ones, so that meshes without colours stay white beside those that have some.
	const colors = meshes.some((mesh) => mesh.colors?.[0]) ? new Float32Array(vertexCount * 4).fill(1) : null;
	const parts: ConvertedPart[] = [];
	let [verticesStart, indexStart] = [0, 0];
	for (const [part, mesh] of meshes.entries()) {
		copyMirrored(mesh.vertices, positions, verticesStart * 3);
		if (normals) {
			copyMirrored(mesh.normals!, normals, verticesStart * 3); // all have some
		}
		// Cut to the mesh's own vertices: surplus numbers would overwrite the next mesh, or make
		// set throw at the end of the array.
		colors?.set((mesh.colors?.[0] ?? []).slice(0, (mesh.vertices.length / 3) * 4).map(number), verticesStart * 4);
		for (const [set, coordinates] of (mesh.texturecoords ?? []).entries()) {
			// The step between vertices in the source; the target has two numbers for each. With a
			// size of 3, vertex 2 is read from 6 and 7, and the third number is skipped.
			const size = mesh.numuvcomponents?.[set] || 2;
			const uv = uvs[set]!;
			for (let vertex = 0; vertex < mesh.vertices.length / 3; vertex++) {
				uv[(verticesStart + vertex) * 2] = number(coordinates[vertex * size]);
				uv[(verticesStart + vertex) * 2 + 1] = size > 1 ? number(coordinates[vertex * size + 1]) : 0;
			}
		}
		// With mirrored vertices, the file's winding order is that of the engine.
		let at = indexStart;
		for (const face of triangles[part]!) {
			for (const index of face) {
				indices[at++] = verticesStart + index;
			}
		}
		const [verticesCount, indexCount] = [mesh.vertices.length / 3, at - indexStart];
		parts.push({ material: mesh.materialindex ?? null, verticesStart, verticesCount, indexStart, indexCount });
		verticesStart += verticesCount;
		indexStart = at;
	}
	return { positions, normals, uvs, colors, indices, parts, skin: readSkin(meshes, parts, vertexCount, findNode) };
}

/** Many programs leave the normals of .stl files empty. They are then computed from the triangles. */
const hasNormals = ({ normals, vertices }: AssimpMesh): boolean =>
	normals?.length === vertices.length && normals.some((value) => value !== 0);

function copyMirrored(values: number[], target: Float32Array, start: number): void {
	for (let at = 0; at < values.length; at += 3) {
		target[start + at] = number(values[at]);
		target[start + at + 1] = number(values[at + 1]);
		target[start + at + 2] = -number(values[at + 2]);
	}
}

/** Each vertex keeps its largest weights; of equal ones, the first. */
function readSkin(
	meshes: readonly AssimpMesh[],
	parts: readonly ConvertedPart[],
	vertexCount: number,
	findNode: (name: string) => number | undefined,
): ConvertedSkin | null {
	const joints = new Map<number, { node: number; offset: number[]; index: number }>();
	const indices = new Float32Array(vertexCount * influences);
	const weights = new Float32Array(vertexCount * influences);
	for (const [part, { bones = [] }] of meshes.entries()) {
		const { verticesStart, verticesCount } = parts[part]!;
		for (const { name, offsetmatrix, weights: records = [] } of bones) {
			const node = findNode(name);
			if (node === undefined) {
				continue;
			}
			// Meshes that share a joint share its entry. The index is the entry's place in the
			// map, which keeps the order of insertion, so it matches the list returned at the end.
			const joint = joints.get(node) ?? { node, offset: assimpMatrixToKorvale(offsetmatrix).asArray(), index: joints.size };
			joints.set(node, joint);
			for (const [vertex, weight] of records) {
				// Keeps a record from reaching the vertices of another mesh. Weights that are
				// zero, negative or NaN fail the comparison too.
				if (vertex >= 0 && vertex < verticesCount && weight > 0) {
					insertWeight(indices, weights, (verticesStart + vertex) * influences, joint.index, weight);
				}
			}
		}
	}
	if (joints.size === 0) {
		return null;
	}
	// Weights that were dropped or are incomplete would leave a sum other than 1: 0.5 and 0.3
	// become 0.625 and 0.375. This has to wait until all meshes are read, because joints.size is
	// final only then.
	for (let at = 0; at < weights.length; at += influences) {
		const sum = weights[at]! + weights[at + 1]! + weights[at + 2]! + weights[at + 3]!;
		if (sum > 0) {
			for (let slot = at; slot < at + influences; slot++) {
				weights[slot]! /= sum;
			}
		} else {
			indices[at] = joints.size;
			weights[at] = 1;
		}
	}
	return { joints: [...joints.values()].map(({ node, offset }) => ({ node, offset })), indices, weights };
}

/**
 * Keeps the four slots of a vertex in descending order. Smaller weights move back by one, and the
 * last falls out: 0.25 put into 0.5, 0.3, 0.2, 0.1 gives 0.5, 0.3, 0.25, 0.2. A weight that isn't
 * larger than the last of four is ignored.
 */
function insertWeight(indices: Float32Array, weights: Float32Array, start: number, joint: number, weight: number): void {
	let slot = start + influences;
	while (slot > start && weights[slot - 1]! < weight) {
		slot--;
		if (slot + 1 < start + influences) {
			indices[slot + 1] = indices[slot]!;
			weights[slot + 1] = weights[slot]!;
		}
	}
	if (slot < start + influences) {
		indices[slot] = joint;
		weights[slot] = weight;
	}
}
