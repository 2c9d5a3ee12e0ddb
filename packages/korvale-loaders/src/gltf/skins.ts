import { Bone, Matrix, type Scene, Skeleton, type TransformNode } from "korvale";
import type { AccessorReader } from "./accessors.ts";
import { entry } from "./checks.ts";
import type { GltfJson } from "./gltfTypes.ts";
import type { NodeTree } from "./nodeTree.ts";

export interface BuiltSkin {
	skeleton: Skeleton;
	/** The node in whose space the bones are; the skinned mesh has to hang there. -1: the root. */
	space: number;
}

/** One bone for each joint, in the file's order, then those for nodes that stand between joints. Each follows its node. */
export function buildSkin(
	index: number,
	json: GltfJson,
	tree: NodeTree,
	nodes: Map<number, TransformNode>,
	accessors: AccessorReader,
	scene: Scene,
): BuiltSkin {
	const { joints, inverseBindMatrices, name } = entry(json.skins, index, "skin");
	for (const joint of joints) {
		if (!nodes.has(joint)) {
			throw new Error(`joint ${joint} of skin ${index} is not a node of the scene`);
		}
	}
	const space = tree.commonAncestorOf(joints);
	const members = new Set(joints);
	for (const joint of joints) {
		for (const ancestor of tree.ancestorsOf(joint)) {
			if (ancestor === space) {
				break;
			}
			members.add(ancestor);
		}
	}

	const inverseBinds = inverseBindMatrices === undefined ? null : accessors.readFloats(inverseBindMatrices);
	if (inverseBinds && inverseBinds.length < joints.length * 16) {
		throw new Error(`skin ${index} has fewer matrices than joints`);
	}
	const skeleton = new Skeleton(name || `skin${index}`, `skin${index}`, scene);
	const order = [...members];
	const localOf = (node: number) => {
		const { scaling, rotationQuaternion, position } = nodes.get(node)!; // each was found above, or hangs above a found one
		return Matrix.Compose(scaling, rotationQuaternion!, position); // the loader sets quaternions
	};

	const binds = new Map<number, Matrix>();
	const bindOf = (node: number): Matrix => {
		const known = binds.get(node);
		if (known) {
			return known;
		}
		const joint = joints.indexOf(node);
		const inverse = inverseBinds && joint >= 0 ? Matrix.FromArray(inverseBinds, joint * 16) : null;
		const parent = tree.parents.get(node)!; // of the scene, as its joints
		let bind: Matrix;
		if (inverse && Math.abs(inverse.determinant()) > 1e-30) {
			bind = inverse.inverse();
		} else if (!inverseBinds) {
			bind = new Matrix();
		} else {
			bind = parent === space ? localOf(node) : localOf(node).multiply(bindOf(parent));
		}
		binds.set(node, bind);
		return bind;
	};

	const bones = new Map<number, Bone>();
	for (const [position, node] of order.entries()) {
		const parent = tree.parents.get(node)!;
		const local = localOf(node);
		const bind = parent === space ? bindOf(node) : bindOf(node).multiply(bindOf(parent).inverse());
		const bone = new Bone(tree.nameOf(node), skeleton, null, local, local, bind, position);
		bone.id = `${tree.idOf(node)}/bone${index}`;
		bone.linkTransformNode(nodes.get(node)!);
		bones.set(node, bone);
	}
	for (const [node, bone] of bones) {
		bone.parent = bones.get(tree.parents.get(node)!) ?? null;
	}
	skeleton.updateBindMatrices();
	return { skeleton, space };
}
