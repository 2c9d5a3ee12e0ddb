import { Bone, Matrix, type Mesh, type Scene, Skeleton, type TransformNode } from "korvale";
import type { ConvertedNode, ConvertedSkin } from "../model-converter/model.ts";

/** The node, its parent, and so on up to the root. */
function* lineOf(nodes: readonly ConvertedNode[], index: number): Generator<number> {
	for (let at = index; at >= 0; at = nodes[at]!.parent) {
		yield at;
	}
}

/**
 * The node in whose space the bones of a skinned mesh are: the mesh's own node when all joints are below it, else the nearest
 * common ancestor. The mesh has to become its child, or the nodes in between would move its vertices a second time.
 */
export function findSkinSpace(nodes: readonly ConvertedNode[], mesh: number, { joints }: ConvertedSkin): number {
	const above = joints.map(({ node }) => new Set(lineOf(nodes, nodes[node]!.parent)));
	return [...lineOf(nodes, mesh)].find((index) => above.every((line) => line.has(index))) ?? -1;
}

/** Makes the skeletons of one model. Meshes with the same bind pose share one. */
export class SkinBuilder {
	private readonly _known = new Map<string, { skeleton: Skeleton; boneIndices: number[] }>();

	constructor(
		private readonly _nodes: readonly ConvertedNode[],
		private readonly _made: readonly TransformNode[],
		private readonly _scene: Scene,
	) {}

	/** `mesh` is already in the space of the bones. */
	apply(mesh: Mesh, index: number, space: number, skin: ConvertedSkin): void {
		const { joints, indices, weights } = skin;
		const hasLoose = indices.includes(joints.length);
		const rest = hasLoose ? this._getJointMatrix(space, index) : null;
		const key = JSON.stringify([
			space,
			joints.map(({ node, offset }) => [node, offset.map((value) => +value.toPrecision(5))]),
			rest?.asArray(),
		]);
		const known = this._known.get(key) ?? this._build(space, joints, rest);
		this._known.set(key, known);
		mesh.setVerticesData(
			"matricesIndices",
			indices.map((joint) => known.boneIndices[joint]!),
		);
		mesh.setVerticesData("matricesWeights", weights);
		mesh.skeleton = known.skeleton;
	}

	private _getJointMatrix(space: number, index: number): Matrix {
		const line = [...lineOf(this._nodes, index)];
		const between = space < 0 ? line : line.slice(0, line.indexOf(space));
		return between.reduce((product, at) => product.multiply(Matrix.FromArray(this._nodes[at]!.matrix)), new Matrix());
	}

	/** One bone for each joint and each node between joints; each follows its node. */
	private _build(space: number, joints: ConvertedSkin["joints"], rest: Matrix | null): { skeleton: Skeleton; boneIndices: number[] } {
		const members = new Set<number>();
		for (const { node } of joints) {
			for (const index of lineOf(this._nodes, node)) {
				if (index === space) {
					break;
				}
				members.add(index);
			}
		}
		// Ragdolls find it by its name.
		const name = `skeleton${this._known.size > 0 ? this._known.size + 1 : ""}`;
		const skeleton = new Skeleton(name, name, this._scene);
		const bones = new Map<number, { bone: Bone; bind: Matrix }>();
		// Parents come first in the list of nodes.
		for (const index of [...members].sort((a, b) => a - b)) {
			const { name, matrix, parent } = this._nodes[index]!;
			const local = Matrix.FromArray(matrix);
			const above = bones.get(parent);
			const offset = joints.find(({ node }) => node === index)?.offset;
			const fitted = offset && Matrix.FromArray(offset);
			const isUsable = fitted && Math.abs(fitted.determinant()) > 1e-30;
			const bind = isUsable ? fitted.inverse() : above ? local.multiply(above.bind) : local;
			const bone = new Bone(name, skeleton, above?.bone ?? null, local, local, above ? bind.multiply(above.bind.inverse()) : bind);
			bone.linkTransformNode(this._made[index]!);
			bones.set(index, { bone, bind });
		}
		const boneIndices = joints.map(({ node }) => skeleton.bones.indexOf(bones.get(node)!.bone)); // each joint is in it
		if (rest) {
			// Vertices without a joint stay where the mesh was.
			boneIndices.push(skeleton.bones.length);
			new Bone("rest", skeleton, null, rest, rest, new Matrix());
		}
		return { skeleton, boneIndices };
	}
}
