import type { AnimationGroup, Skeleton } from "korvale";
import { previewAnimations, previewMovement } from "../../../../tools/scene/animation-preview.ts";
import { listShown } from "../../../../tools/scene/contents.ts";

/** The first animation group of a skeleton that has no animations of its own, as in imported models. */
function findGroup(skeleton: Skeleton): AnimationGroup | undefined {
	if (skeleton.bones.some(({ animations }) => animations.length > 0)) {
		return undefined;
	}
	const moved = new Set<object | null>(skeleton.bones.flatMap((bone) => [bone, bone.getTransformNode()]));
	const groups = listShown(skeleton.getScene(), "animationGroups");
	return groups.find(({ targetedAnimations }) => targetedAnimations.some(({ target }) => moved.has(target)));
}

/** Plays a range of frames in a loop. If both are the same frame, the skeleton stays in that pose. */
export function playFrames(skeleton: Skeleton, from: number, to: number): void {
	const group = findGroup(skeleton);
	if (group) {
		previewAnimations([group], { from, to });
		return;
	}
	const scene = skeleton.getScene();
	previewMovement(scene, skeleton, {
		moved: skeleton.bones.flatMap((bone) => (bone.animations ?? []).map(({ targetProperty }) => [bone, targetProperty] as const)),
		start: () => scene.beginAnimation(skeleton, from, to, true),
		stop: () => scene.stopAnimation(skeleton),
	});
}
