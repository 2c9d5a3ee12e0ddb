/*
 * Checks that `AnimatedState` keeps the user's values apart from those of a shown frame. No
 * animation is ever played: the group only tells which properties are animated, and the tests
 * write the frame's values themselves.
 */
import { Animation, AnimationGroup, NullEngine, Scene, TransformNode } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { AnimatedState } from "./animated-state.ts";

let door: TransformNode;
let state: AnimatedState;
let group: AnimationGroup;
const cinematic = { name: "", framesPerSecond: 60, outputFramesPerSecond: 60, tracks: [] };

beforeEach(() => {
	const scene = new Scene(new NullEngine());
	door = new TransformNode("door", scene);
	door.position.set(5, 1, 1);
	group = new AnimationGroup("film", scene);
	group.addTargetedAnimation(new Animation("place", "position", 60, Animation.ANIMATIONTYPE_VECTOR3), door);
	state = new AnimatedState();
});

/** Shows a frame of the cinematic, in which the door has another position. */
function show(...position: [number, number, number]): void {
	// `take` reads present values as the user's, so the former frame has to go first.
	state.rest();
	state.take(group, cinematic);
	door.position.set(...position);
	state.remember();
}

test("one number that is set on a picture leaves the others to the scene, and its undo brings the former one back", () => {
	const step = {};
	show(50, 20, 20);
	door.position.x = 60;
	state.follow(step);
	show(70, 30, 30);
	state.beginStep();
	// The undo only knows the previewed 50. `follow` recognises the step and brings back the 5
	// from before it.
	door.position.x = 50;
	state.follow(step);
	state.rest();
	expect(door.position.asArray()).toEqual([5, 1, 1]);

	show(50, 20, 20);
	// Without a step, `rest` itself finds that x differs from the shown 50, and keeps 60 with the
	// scene's 1, 1.
	door.position.x = 60;
	state.rest();
	expect(door.position.asArray()).toEqual([60, 1, 1]);
});

test("what was moved while no picture was shown stays", () => {
	show(50, 20, 20);
	state.rest();
	door.position.set(7, 8, 9);
	state.take(new AnimationGroup("another film", door.getScene()), cinematic);
	state.remember();
	state.rest();
	expect(door.position.asArray()).toEqual([7, 8, 9]);
});

test("what is moved by hand while another cinematic plays stays, too", () => {
	show(50, 20, 20);
	state.rest();
	state.take(new AnimationGroup("another film", door.getScene()), cinematic);
	state.remember();
	door.position.set(7, 8, 9);
	// The other film doesn't animate the door, so even during playback its present position counts
	// as the user's.
	const showAgain = state.visitRest(true);
	expect(door.position.asArray()).toEqual([7, 8, 9]);
	showAgain();
	state.remember();
	state.rest();
	expect(door.position.asArray()).toEqual([7, 8, 9]);
});

test("a value that a cinematic animates in two ways never counts as an edit by the user", () => {
	const paint = { alpha: 1 };
	const addFloat = (path: string, target: object) =>
		group.addTargetedAnimation(new Animation(path, path, 60, Animation.ANIMATIONTYPE_FLOAT), target);
	addFloat("position.x", door);
	addFloat("material.alpha", { material: paint });
	// Two targets share one paint, which gives two records. If one were written before the other
	// was read, its 0.5 would look like an edit of the resting 1.
	addFloat("material.alpha", { material: paint });
	state.take(group, cinematic);
	door.position.set(50, 20, 20);
	paint.alpha = 0.5;
	state.remember();
	state.beginStep();
	state.follow({});
	expect([door.position.x, paint.alpha]).toEqual([50, 0.5]);
	state.visitRest(false)();
	expect([door.position.x, paint.alpha]).toEqual([50, 0.5]);
	state.rest();
	expect([door.position.asArray(), paint.alpha]).toEqual([[5, 1, 1], 1]);
});
