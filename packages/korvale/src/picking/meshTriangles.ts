import type { AbstractMesh } from "../meshes/abstractMesh.ts";
import { deformPositions, isDeformed } from "../meshes/deformation.ts";
import type { Geometry } from "../meshes/geometry.ts";
import { TriangleBvh } from "./triangleBvh.ts";

/** One BVH for each geometry, however many meshes share it. */
const trees = new WeakMap<Geometry, { tree: TriangleBvh; version: number }>();

interface DeformedTree {
	tree: TriangleBvh;
	geometry: Geometry;
	/** What the present shape was made of. */
	state: number[];
}

/** Skinned and morphed meshes have a shape of their own. */
const deformedTrees = new WeakMap<AbstractMesh, DeformedTree>();

/** The triangles of a mesh as they are drawn, in the mesh's own space; null for a mesh without any. */
export function trianglesOf(mesh: AbstractMesh): TriangleBvh | null {
	const { geometry } = mesh;
	// The index pairs of lines are no triangles.
	if (!geometry || geometry.getTotalVertices() < 3 || mesh.getClassName() === "LineMesh") {
		return null;
	}
	return isDeformed(mesh) ? deformedTriangles(mesh, geometry) : plainTriangles(geometry);
}

/** Fewer are ready at once. */
const manyTriangles = 50_000;
const preparing = new WeakMap<Geometry, Promise<void>>();
/** One after the other: together they would leave no time for frames. */
let lastPrepared = Promise.resolve();

/**
 * Gets large meshes ready to be picked and to carry decals without blocking the page: the first question would have to
 * wait otherwise. Null when there is nothing to wait for.
 */
export function PreparePicking(meshes: readonly AbstractMesh[]): Promise<void> | null {
	const waited: Promise<void>[] = [];
	for (const { geometry } of meshes) {
		if (geometry && geometry.getTotalIndices() > manyTriangles * 3 && trees.get(geometry)?.version !== geometry.version) {
			let prepared = preparing.get(geometry);
			if (!prepared) {
				prepared = lastPrepared.then(() => prepare(geometry)).finally(() => preparing.delete(geometry));
				preparing.set(geometry, prepared);
				lastPrepared = prepared.catch(() => {}); // its own caller hears of it
			}
			waited.push(prepared);
		}
	}
	return waited.length > 0 ? Promise.all(waited).then(() => {}) : null;
}

async function prepare(geometry: Geometry): Promise<void> {
	const { version } = geometry;
	if (trees.get(geometry)?.version === version) {
		return; // somebody couldn't wait
	}
	const tree = await TriangleBvh.buildSlowly(geometry.getVerticesData("position", false)!, geometry.getIndices()); // it has triangles
	if (geometry.version === version) {
		trees.set(geometry, { tree, version });
	}
}

function plainTriangles(geometry: Geometry): TriangleBvh {
	let known = trees.get(geometry);
	if (!known || known.version !== geometry.version) {
		known = { tree: TriangleBvh.build(geometry.getVerticesData("position", false)!, geometry.getIndices()), version: geometry.version };
		trees.set(geometry, known);
	}
	return known.tree;
}

function deformedTriangles(mesh: AbstractMesh, geometry: Geometry): TriangleBvh {
	const state = readState(mesh, geometry);
	const known = deformedTrees.get(mesh);
	if (known?.geometry === geometry && known.state.length === state.length && known.state.every((value, at) => value === state[at])) {
		return known.tree;
	}
	const positions = deformPositions(mesh)!; // there are vertices
	if (known?.geometry === geometry && known.state[0] === state[0]) {
		// The same triangles in another pose: the BVH only needs new boxes.
		known.tree.move(positions);
		known.state = state;
		return known.tree;
	}
	const tree = plainTriangles(geometry).copyTo(positions);
	deformedTrees.set(mesh, { tree, geometry, state });
	return tree;
}

function readState(mesh: AbstractMesh, geometry: Geometry): number[] {
	const { skeleton, morphTargetManager: manager } = mesh;
	skeleton?.prepare();
	const state = [geometry.version, skeleton?.uniqueId ?? 0, skeleton?.version ?? 0];
	for (let index = 0; manager && index < manager.numTargets; index++) {
		const target = manager.getTarget(index);
		state.push(target?.influence ?? 0, target?.version ?? 0);
	}
	return state;
}
