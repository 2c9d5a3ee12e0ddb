import type { Skeleton } from "../meshes/index.ts";
import type { Node } from "./node.ts";

const isEnding = (node: Node): boolean => node.isDisposed() || (node.parent !== null && isEnding(node.parent));

const isWorn = (skeleton: Skeleton): boolean => skeleton.getScene().meshes.some((mesh) => mesh.skeleton === skeleton && !isEnding(mesh));

/**
 * Clones of a figure share its skeleton, whose bones follow the joints of the first one. So when that is disposed, its joints go on
 * being animated, until nobody wears the skeleton any more.
 */
export function stopJoint(node: Node): void {
	const scene = node.getScene();
	const isLeading = ({ bones }: Skeleton) => bones.some((bone) => bone.getTransformNode() === node);
	// Nearly all nodes stand still, and a game that clears a level would go through all bones for each of them.
	if (!scene.animatables.some(({ target }) => target === node)) {
		return;
	}
	if (scene.isDisposed || !scene.skeletons.some((skeleton) => isLeading(skeleton) && isWorn(skeleton))) {
		scene.stopAnimation(node);
	}
}

export function stopUnworn(skeleton: Skeleton): void {
	const scene = skeleton.getScene();
	const left = scene.isDisposed || isWorn(skeleton) ? [] : skeleton.bones.map((bone) => bone.getTransformNode());
	for (const joint of left.filter((joint) => joint?.isDisposed())) {
		scene.stopAnimation(joint!); // only these are disposed
	}
}
