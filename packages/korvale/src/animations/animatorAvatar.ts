import type { Bone, MorphTarget } from "../meshes/index.ts";
import type { Node, TransformNode } from "../scene/index.ts";
import type { AnimationGroup } from "./animationGroup.ts";

export interface RetargetOptions {
	animationGroupName?: string;
	/** The root of the group's own hierarchy. Its animations are applied to the avatar's root. */
	rootNodeName?: string;
}

/** The name of a bone without the prefixes that modelling tools add. */
export const getMixamoBoneName = (name: string): string =>
	name
		.slice(name.lastIndexOf(":") + 1)
		.replace(/^mixamorig\d*_?/i, "")
		.toLowerCase();

/** A hierarchy that can use the animations of another one with the same names. */
export class AnimatorAvatar {
	name: string;
	readonly rootNode: TransformNode;
	private readonly _disposeSource: boolean;

	constructor(name: string, rootNode: TransformNode, disposeSource = false) {
		this.name = name;
		this.rootNode = rootNode;
		this._disposeSource = disposeSource;
	}

	/** Creates a group that animates this hierarchy as the given group animates its own. */
	retargetAnimationGroup(group: AnimationGroup, options: RetargetOptions = {}): AnimationGroup {
		const parts = this._partsByName();
		if (options.rootNodeName) {
			parts.set(options.rootNodeName, this.rootNode);
		}
		const unprefixed = new Map([...parts].reverse().map(([name, part]) => [getMixamoBoneName(name), part]));
		return group.clone(
			options.animationGroupName ?? group.name,
			(target) => {
				const { name } = target as { name: string }; // everything that groups animate has one
				return parts.get(name) ?? unprefixed.get(getMixamoBoneName(name));
			},
			this.rootNode.getScene(),
		);
	}

	private _partsByName(): Map<string, object> {
		const parts = new Map<string, object>();
		const add = ({ name }: { name: string }, part: Node | Bone | MorphTarget) => {
			if (!parts.has(name)) {
				parts.set(name, part);
			}
		};
		for (const node of [this.rootNode, ...this.rootNode.getDescendants()]) {
			add(node, node);
		}
		for (const mesh of this.rootNode.getChildMeshes()) {
			for (const bone of mesh.skeleton?.bones ?? []) {
				// Joints may have got other names, as those of copies have. What moves a bone that follows one is the joint.
				add(bone, bone.getTransformNode() ?? bone);
			}
			const manager = mesh.morphTargetManager;
			for (let index = 0; index < (manager?.numTargets ?? 0); index++) {
				const shape = manager!.getTarget(index);
				add(shape, shape);
			}
		}
		return parts;
	}

	dispose(): void {
		if (this._disposeSource) {
			this.rootNode.dispose();
		}
	}
}
