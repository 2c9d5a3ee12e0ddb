// Computes the vertices of skinned and morphed meshes on the CPU, for picking, merging and bounds.

import type { AbstractMesh } from "./abstractMesh.ts";

/** Whether bones or morph targets may have moved any vertex. */
export function isDeformed(mesh: AbstractMesh, applySkeleton = true, applyMorph = true): boolean {
	if (applySkeleton && mesh.skeleton !== null && mesh.isVerticesDataPresent("matricesIndices")) {
		return true;
	}
	const manager = applyMorph ? mesh.morphTargetManager : null;
	// With `applyMorph` off or no manager, `manager` is null and the loop doesn't run.
	for (let index = 0; manager && index < manager.numTargets; index++) {
		const target = manager.getTarget(index);
		// A target that only changes normals doesn't count, because it moves no vertex.
		if (target && target.influence !== 0 && target.positions) {
			return true;
		}
	}
	return false;
}

/** The deformed normals, not normalized; null for a mesh without any. */
export function deformNormals(mesh: AbstractMesh): Float32Array | null {
	const normals = mesh.getVerticesData("normal");
	if (normals) {
		addTargets(mesh, normals, "normal");
		// With 0 as `w`, the translation of the bones drops out, since a direction has no place.
		// The blended result can have any length.
		moveWithBones(mesh, normals, 0);
	}
	return normals;
}

/** The deformed positions in the mesh's own space: first morph targets, then bones. */
export function deformPositions(mesh: AbstractMesh, applySkeleton = true, applyMorph = true): Float32Array | null {
	const positions = mesh.getVerticesData("position");
	if (positions && applyMorph) {
		addTargets(mesh, positions, "position");
	}
	if (positions && applySkeleton) {
		moveWithBones(mesh, positions, 1);
	}
	return positions;
}

/**
 * Adds the weighted offsets of the morph targets to `vectors` in place. Offsets are measured from
 * the undeformed `base`, not from the running sum, so the order of the targets doesn't matter. For
 * a base of 2 and shapes of 4 and 6 with influences 0.5 and 0.25, the result is 2 + 0.5 * 2 + 0.25
 * * 4 = 4.
 */
function addTargets(mesh: AbstractMesh, vectors: Float32Array, kind: "position" | "normal"): void {
	const base = mesh.getVerticesData(kind, false);
	const manager = mesh.morphTargetManager;
	for (let index = 0; base && manager && index < manager.numTargets; index++) {
		const target = manager.getTarget(index);
		const influence = target?.influence ?? 0;
		const shape = target?.[`${kind}s`];
		if (!shape || influence === 0) {
			continue;
		}
		// A shape of another length only affects the numbers that both arrays have.
		const count = Math.min(shape.length, vectors.length);
		for (let at = 0; at < count; at++) {
			vectors[at]! += influence * (shape[at]! - base[at]!);
		}
	}
}

/** `w` is 1 for points and 0 for directions. */
function moveWithBones(mesh: AbstractMesh, vectors: Float32Array, w: number): void {
	const { skeleton, geometry } = mesh;
	if (!skeleton || !geometry) {
		return;
	}
	// Each set gives a vertex four bones. The extra set raises that to eight, and a set without
	// either its indices or its weights is left out.
	const sets = [
		[geometry.getVerticesData("matricesIndices", false), geometry.getVerticesData("matricesWeights", false)],
		[geometry.getVerticesData("matricesIndicesExtra", false), geometry.getVerticesData("matricesWeightsExtra", false)],
	].filter((set): set is [Float32Array, Float32Array] => set[0] !== null && set[1] !== null);
	if (sets.length === 0) {
		return;
	}
	skeleton.prepare();
	const skin = skeleton.getTransformMatrices(mesh);
	for (let vertex = 0; vertex * 3 + 2 < vectors.length; vertex++) {
		// All three are read before any is written back, because each new coordinate depends on
		// the three old ones.
		const x = vectors[vertex * 3]!;
		const y = vectors[vertex * 3 + 1]!;
		const z = vectors[vertex * 3 + 2]!;
		let newX = 0;
		let newY = 0;
		let newZ = 0;
		for (const [indices, weights] of sets) {
			for (let influence = vertex * 4; influence < vertex * 4 + 4; influence++) {
				const weight = weights[influence]!;
				// Each matrix takes 16 numbers, so bone 2 begins at 32. An index beyond the last
				// matrix is skipped.
				const m = indices[influence]! * 16;
				if (weight > 0 && m < skin.length) {
					// Translation is at offsets 12 to 14. Weights aren't normalized here, so those
					// of a vertex must add up to 1 to keep its scale.
					newX += weight * (x * skin[m]! + y * skin[m + 4]! + z * skin[m + 8]! + w * skin[m + 12]!);
					newY += weight * (x * skin[m + 1]! + y * skin[m + 5]! + z * skin[m + 9]! + w * skin[m + 13]!);
					newZ += weight * (x * skin[m + 2]! + y * skin[m + 6]! + z * skin[m + 10]! + w * skin[m + 14]!);
				}
			}
		}
		vectors[vertex * 3] = newX;
		vectors[vertex * 3 + 1] = newY;
		vectors[vertex * 3 + 2] = newZ;
	}
}
