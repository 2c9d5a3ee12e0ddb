/*
 * These tests check both ways in which `playFrames` moves a skeleton: through an animation group,
 * and through the animations of its bones. Each one poses the skeleton at frame 20, renders once
 * and ends the preview, after which the pose from before must be back.
 */
import { Animation, AnimationGroup, Bone, Matrix, NullEngine, Scene, Skeleton, TransformNode, Vector3 } from "korvale";
import { expect, test } from "vitest";
import { endPreviews } from "../../../../tools/scene/animation-preview.ts";
import { playFrames } from "./play-frames.ts";

test("an imported skeleton, moved by a group through nodes, stands as it does at a frame, and is saved as it was", () => {
	const scene = new Scene(new NullEngine());
	const skeleton = new Skeleton("skeleton", "skeleton", scene);
	const joint = new TransformNode("joint", scene);
	new Bone("bone", skeleton, null, Matrix.Identity()).linkTransformNode(joint);
	const bend = new Animation("bend", "position", 60, Animation.ANIMATIONTYPE_VECTOR3, Animation.ANIMATIONLOOPMODE_CYCLE);
	// The value of `x` equals the frame number, so frame 20 must give 20.
	bend.setKeys([0, 100].map((frame) => ({ frame, value: new Vector3(frame, 0, 0) })));
	new AnimationGroup("Walk", scene).addTargetedAnimation(bend, joint);
	playFrames(skeleton, 20, 20);
	scene.getEngine().beginFrame();
	// Animations are applied while the scene renders, so the pose can only be checked after this.
	scene.render();
	expect(joint.position.x).toBe(20);
	endPreviews(scene);
	expect(joint.position.x).toBe(0);
});

test("a skeleton whose bones have movements of their own is saved as it was", () => {
	const scene = new Scene(new NullEngine());
	const skeleton = new Skeleton("skeleton", "skeleton", scene);
	const bone = new Bone("bone", skeleton, null, Matrix.Translation(1, 0, 0));
	const bend = new Animation("bend", "position", 60, Animation.ANIMATIONTYPE_VECTOR3, Animation.ANIMATIONLOOPMODE_CYCLE);
	bend.setKeys([0, 100].map((frame) => ({ frame, value: new Vector3(frame, 0, 0) })));
	// There is no group in this scene, so the bone's own animation is played on the skeleton. The
	// bone starts at 1, which tells its restored place from the origin.
	bone.animations = [bend];
	const before = skeleton.serialize();
	playFrames(skeleton, 20, 20);
	scene.getEngine().beginFrame();
	scene.render();
	expect(bone.getLocalMatrix().getTranslation().x).toBe(20);
	endPreviews(scene);
	expect(skeleton.serialize()).toEqual(before);
	// The movement was started as a loop, which would go on without end if the preview didn't stop
	// it.
	expect(scene.animatables).toEqual([]);
});
