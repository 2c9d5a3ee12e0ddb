import type { Skeleton } from "korvale";
import { previewAnimations, previewMovement } from "../../../../tools/scene/animation-preview.ts";

/** Plays a range of frames in a loop. If both are the same frame, the skeleton stays in that pose. */
export function playFrames(skeleton: Skeleton, from: number, to: number): void {
	const group = skeleton.findAnimationGroup();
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
