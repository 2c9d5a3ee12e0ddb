import { type AbstractMesh, type Bone, deformPositions, type Matrix, type Node, type Skeleton, type TransformNode, Vector3 } from "korvale";
import { findBodyForBone, type RagdollTemplateBody } from "./bodies.ts";

/** Of denser meshes, only every second vertex or fewer is used. */
const maximumVerticesPerMesh = 40_000;

/** The index of the bone with the largest weight for a vertex. If several have the same, the first one. */
export function getDominantBoneIndex(sets: readonly { indices: ArrayLike<number>; weights: ArrayLike<number> }[], vertex: number): number {
	let strongest = -1;
	let bone = -1;
	for (const { indices, weights } of sets) {
		for (let at = vertex * 4; at < vertex * 4 + 4; at++) {
			if (weights[at]! > strongest) {
				strongest = weights[at]!;
				bone = indices[at]!;
			}
		}
	}
	return bone;
}

/** The bone to which a mesh without a skin is attached, such as a helmet. */
function findCarryingBone(mesh: AbstractMesh, skeleton: Skeleton, rootNode: TransformNode): Bone | null {
	for (let node: Node | null = mesh; node && node !== rootNode; node = node.parent) {
		const bone = skeleton.bones.find((bone) => bone.getTransformNode() === node);
		if (bone) {
			return bone;
		}
	}
	return null;
}

/** Gives each body the vertices that move with it. Returns how many they are. */
export function collectPoints(
	meshes: readonly AbstractMesh[],
	skeleton: Skeleton,
	rootNode: TransformNode,
	bodies: readonly RagdollTemplateBody[],
): number {
	const bodyOf = new Map<Bone | null | undefined, RagdollTemplateBody | null>();
	const findBody = (bone: Bone | null | undefined) => {
		if (!bodyOf.has(bone)) {
			bodyOf.set(bone, findBodyForBone(bone ?? null, bodies));
		}
		return bodyOf.get(bone);
	};
	let total = 0;
	for (const mesh of meshes) {
		const isSkinned = mesh.skeleton === skeleton && mesh.isVerticesDataPresent("matricesIndices");
		const carrying = isSkinned ? null : findBody(findCarryingBone(mesh, skeleton, rootNode));
		const positions = isSkinned || carrying ? deformPositions(mesh, isSkinned, false) : null;
		if (!positions) {
			continue;
		}
		const sets = isSkinned
			? (["", "Extra"] as const).flatMap((which) => {
					const indices = mesh.getVerticesData(`matricesIndices${which}`, false);
					const weights = mesh.getVerticesData(`matricesWeights${which}`, false);
					return indices && weights ? [{ indices, weights }] : [];
				})
			: [];
		total += addPoints(positions, mesh.computeWorldMatrix(true), (vertex) =>
			isSkinned ? findBody(skeleton.bones[getDominantBoneIndex(sets, vertex)]) : carrying,
		);
	}
	return total;
}

function addPoints(positions: Float32Array, world: Matrix, findBody: (vertex: number) => RagdollTemplateBody | null | undefined): number {
	const count = Math.floor(positions.length / 3);
	const step = Math.max(1, Math.ceil(count / maximumVerticesPerMesh));
	const position = new Vector3();
	let added = 0;
	for (let vertex = 0; vertex < count; vertex += step) {
		const body = findBody(vertex);
		if (body) {
			position.set(positions[vertex * 3]!, positions[vertex * 3 + 1]!, positions[vertex * 3 + 2]!);
			Vector3.TransformPoint(position, world, position);
			body.points.push(position.x, position.y, position.z);
			added++;
		}
	}
	return added;
}
