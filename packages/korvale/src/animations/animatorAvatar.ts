import type { Bone, MorphTarget } from "../meshes/index.ts";
import type { Node, TransformNode } from "../scene/index.ts";
import type { AnimationGroup } from "./animationGroup.ts";

export interface RetargetOptions {
	animationGroupName?: string;
	/** The root of the group's own hierarchy. Its animations are applied to the avatar's root. */
	rootNodeName?: string;
}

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
		return group.clone(
			options.animationGroupName ?? group.name,
			(target) => parts.get((target as { name: string }).name), // everything that groups animate has a name
			this.rootNode.getScene(),
		);
	}

	private _partsByName(): Map<string, object> {
		const parts = new Map<string, object>();
		const add = (part: Node | Bone | MorphTarget) => {
			if (!parts.has(part.name)) {
				parts.set(part.name, part);
			}
		};
		for (const node of [this.rootNode, ...this.rootNode.getDescendants()]) {
			add(node);
		}
		for (const mesh of this.rootNode.getChildMeshes()) {
			mesh.skeleton?.bones.forEach(add);
			const manager = mesh.morphTargetManager;
			for (let index = 0; index < (manager?.numTargets ?? 0); index++) {
				add(manager!.getTarget(index));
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
