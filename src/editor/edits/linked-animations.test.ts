/*
 * Checks that a group is returned with only those of its animations that move a given object.
 */
import { Animation, AnimationGroup, MeshBuilder, NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { getLinkedAnimationGroupsFor } from "./linked-animations.ts";

test("finds the animations of given objects", () => {
	const scene = new Scene(new NullEngine());
	const [box, other] = [MeshBuilder.CreateBox("a", {}, scene), MeshBuilder.CreateBox("b", {}, scene)];
	const group = new AnimationGroup("both", scene);
	const animation = new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	group.addTargetedAnimation(animation, box);
	// This one moves the other mesh in the same group, so it has to be filtered out.
	group.addTargetedAnimation(animation.clone(), other);
	new AnimationGroup("empty", scene);
	expect([...getLinkedAnimationGroupsFor([box], scene)]).toEqual([[group, [{ animation, target: box }]]]);
});
