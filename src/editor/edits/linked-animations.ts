/*
 * Widens the given objects to a set of possible targets, then filters the targeted animations of
 * each listed group by it. The map holds the groups' own entries, not copies.
 */
import type { Animation, AnimationGroup, Scene } from "korvale";
import { isAbstractMesh } from "../../tools/guards/nodes.ts";
import { listShown } from "../../tools/scene/contents.ts";

/** Which animations of the scene's groups move the given objects, or the bones of their skeletons. */
export function getLinkedAnimationGroupsFor(
	objects: object[],
	scene: Scene,
): Map<AnimationGroup, { animation: Animation; target: object }[]> {
	const animated = new Set<object>(objects);
	for (const object of objects) {
		// Objects that aren't meshes, and meshes without a skeleton, add nothing here.
		for (const bone of (isAbstractMesh(object) && object.skeleton?.bones) || []) {
			animated.add(bone);
		}
	}
	const linked = new Map<AnimationGroup, { animation: Animation; target: object }[]>();
	for (const group of listShown(scene, "animationGroups")) {
		const animations = group.targetedAnimations.filter(({ target }) => animated.has(target));
		// A group without a match gets no entry.
		if (animations.length > 0) {
			linked.set(group, [...(linked.get(group) ?? []), ...animations]);
		}
	}
	return linked;
}
