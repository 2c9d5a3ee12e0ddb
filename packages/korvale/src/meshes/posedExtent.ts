import type { AbstractMesh } from "./abstractMesh.ts";
import { addMovedBox, clearExtent } from "./extent.ts";
import type { Geometry } from "./geometry.ts";

interface BoneBoxes {
	/** For each bone, the bounding box of all vertices that it moves, in the bind pose. */
	boxes: Float64Array;
	version: number;
}

const boxesOf = new WeakMap<Geometry, BoneBoxes>();

/**
 * A box that contains a skinned mesh in its current pose, in the mesh's own space, computed by a few multiplications for each
 * bone: each vertex is between the positions to which its bones would move it. Null when the mesh isn't only moved by bones.
 */
export function measurePosedExtent(mesh: AbstractMesh, result: Float64Array): Float64Array | null {
	const { skeleton, geometry, morphTargetManager: manager } = mesh;
	if (!skeleton || !geometry) {
		return null;
	}
	for (let index = 0; manager && index < manager.numTargets; index++) {
		if (manager.getTarget(index)?.influence) {
			return null;
		}
	}
	const { boxes } = boneBoxes(geometry);
	skeleton.prepare();
	const skin = skeleton.getTransformMatrices(mesh);
	clearExtent(result);
	for (let bone = 0; bone * 16 < skin.length && bone * 6 < boxes.length; bone++) {
		const isUsed = boxes[bone * 6]! <= boxes[bone * 6 + 3]!;
		if (isUsed) {
			addMovedBox(result, boxes, bone * 6, skin, bone * 16);
		}
	}
	return result;
}

function boneBoxes(geometry: Geometry): BoneBoxes {
	let known = boxesOf.get(geometry);
	if (known?.version !== geometry.version) {
		known = { boxes: measureBoneBoxes(geometry), version: geometry.version };
		boxesOf.set(geometry, known);
	}
	return known;
}

function measureBoneBoxes(geometry: Geometry): Float64Array {
	const positions = geometry.getVerticesData("position", false) ?? new Float32Array(0);
	const sets = ["", "Extra"].map((suffix) => ({
		indices: geometry.getVerticesData(`matricesIndices${suffix}`, false) ?? new Float32Array(0),
		weights: geometry.getVerticesData(`matricesWeights${suffix}`, false) ?? new Float32Array(0),
	}));
	const boneCount = sets.reduce((highest, { indices }) => indices.reduce((most, bone) => Math.max(most, bone + 1), highest), 0);
	const boxes = new Float64Array(6 * boneCount);
	for (let bone = 0; bone < boneCount; bone++) {
		clearExtent(boxes.subarray(bone * 6, bone * 6 + 6));
	}
	for (const { indices, weights } of sets) {
		for (let at = 0; at < indices.length; at++) {
			const vertex = (at >> 2) * 3;
			const box = indices[at]! * 6;
			for (let axis = 0; weights[at]! > 0 && axis < 3; axis++) {
				boxes[box + axis] = Math.min(boxes[box + axis]!, positions[vertex + axis]!);
				boxes[box + 3 + axis] = Math.max(boxes[box + 3 + axis]!, positions[vertex + axis]!);
			}
		}
	}
	return boxes;
}
