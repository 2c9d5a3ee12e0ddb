/*
 * Tests animations and groups mostly by what they do to a node in a real scene on `NullEngine`.
 * Every test gets a fresh scene and target, with a fixed time step in place of the clock. At 60
 * frames per second, one `render` is one frame of an animation at normal speed, and the first
 * render shows the frame it starts at, so after n renders it has moved n - 1 frames. Expected
 * numbers follow from this and from the helper `line`, whose keys lie at the frames 0 and 10.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { NullEngine } from "../engine/nullEngine.ts";
import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Quaternion } from "../maths/quaternion.ts";
import { Vector3 } from "../maths/vector3.ts";
import { GetClass } from "../misc/registries.ts";
import { Scene } from "../scene/scene.ts";
import { TransformNode } from "../scene/transformNode.ts";
import { Animation, AnimationGroup, type AnimationKey, AnimatorAvatar, CubicEase, EasingFunction } from "./index.ts";

let scene: Scene;
let target: TransformNode;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	// Without this, the steps would depend on how fast the test runs, and no frame could be
	// predicted.
	scene.useConstantAnimationDeltaTime = true;
	target = new TransformNode("target", scene);
});

function render(frames: number) {
	for (let frame = 0; frame < frames; frame++) {
		scene.render();
	}
}

/**
 * The property also serves as the name. At 60 frames per second, one render advances by exactly
 * one frame. The default type suits the plain numbers that most tests use.
 */
function animate(property: string, keys: AnimationKey[], loopMode = Animation.ANIMATIONLOOPMODE_CYCLE as number, type = 0) {
	const animation = new Animation(property, property, 60, type, loopMode);
	animation.setKeys(keys);
	return animation;
}

/**
 * Frame f has the value from + (to - from) * f / 10. The values are passed on as they are, so a
 * vector given here is the one in the key.
 */
const line = (from: unknown, to: unknown) => [
	{ frame: 0, value: from },
	{ frame: 10, value: to },
];

describe("between keys", () => {
	// With tangents 4 and -4 and a span of 10, the middle is 10 * (0.125 * 4 + 0.125 * 4) = 10.
	// Null tangents must count as none: at frame 1 the straight line gives 1, whereas flat
	// tangents would give 0.28. Of two keys on one frame, the later in the list wins.
	test.each([
		{ name: "a straight line", keys: line(0, 10), frame: 5, value: 5 },
		{ name: "unsorted keys", keys: line(0, 10).reverse(), frame: 2, value: 2 },
		{ name: "before the first key", keys: line(3, 10), frame: -5, value: 3 },
		{ name: "after the last key", keys: line(3, 10), frame: 50, value: 10 },
		{ name: "one key", keys: [{ frame: 4, value: 7 }], frame: 0, value: 7 },
		{ name: "no key", keys: [], frame: 0, value: undefined },
		{ name: "two keys on one frame", keys: [...line(0, 10), { frame: 10, value: 50 }], frame: 10, value: 50 },
		{
			name: "a flat tangent on one side",
			keys: [
				{ frame: 0, value: 0, outTangent: 0 },
				{ frame: 10, value: 10 },
			],
			frame: 5,
			value: 5,
		},
		{
			name: "tangents in units per frame",
			keys: [
				{ frame: 0, value: 0, outTangent: 4 },
				{ frame: 10, value: 0, inTangent: -4 },
			],
			frame: 5,
			value: 10,
		},
		{
			name: "a null tangent",
			keys: [
				{ frame: 0, value: 0, outTangent: null },
				{ frame: 10, value: 10, inTangent: null },
			],
			frame: 1,
			value: 1,
		},
		{
			name: "a step",
			keys: [
				{ frame: 0, value: 1, interpolation: 1 },
				{ frame: 10, value: 2 },
			],
			frame: 9,
			value: 1,
		},
	])("$name", ({ keys, frame, value }) => {
		expect(animate("visibility", keys).evaluate(frame)).toEqual(value);
	});

	test("long recordings give the same values", () => {
		// More than 64 keys, so `evaluate` uses its binary search. The extra key shares frame 999
		// with another whose value is 9, and the later one must win.
		const keys = Array.from({ length: 1000 }, (_, frame) => ({ frame, value: frame % 10 }));
		keys.push({ frame: 999, value: 5 });
		const recording = animate("visibility", keys);
		const values = [-1, 0, 12.5, 700, 999, 2000].map((frame) => recording.evaluate(frame));
		// Frame 12.5 lies between the values 2 and 3. Before the first key and after the last, the
		// nearest value holds.
		expect(values).toEqual([0, 0, 2.5, 0, 5, 5]);
	});

	test("easing shapes a straight segment", () => {
		const animation = animate("x", line(0, 1));
		const easing = new CubicEase();
		animation.setEasingFunction(easing);
		// Half the way cubed is 0.125. Easing out mirrors this to 0.875, and a quarter of the way
		// in both directions gives (2 * 0.25)³ / 2 = 0.0625.
		expect(animation.evaluate(5)).toBeCloseTo(0.125);
		// The animation holds the easing object itself, so a change of mode shows at the next
		// evaluation.
		easing.setEasingMode(EasingFunction.EASINGMODE_EASEOUT);
		expect(animation.evaluate(5)).toBeCloseTo(0.875);
		easing.setEasingMode(EasingFunction.EASINGMODE_EASEINOUT);
		expect(animation.evaluate(2.5)).toBeCloseTo(0.0625);
	});

	const turnBy = (angle: number) => new Vector3(0, angle, 0).toQuaternion();

	test("with flat tangents quaternions take the shortest path, whatever their signs", () => {
		// A quaternion and its negative are the same rotation. Mixed as they stand, these two
		// would nearly cancel out halfway.
		const [from, to] = [turnBy(0), turnBy(0.2).scale(-1)];
		const keys = [
			{ frame: 0, value: from, outTangent: new Quaternion(0, 0, 0, 0) },
			{ frame: 10, value: to, inTangent: new Quaternion(0, 0, 0, 0) },
		];
		// Tangents of zero are still tangents, so this goes through `hermite` and not through
		// `lerp`. Half of 0.2 is 0.1.
		const halfway = animate("turn", keys, 1, Animation.ANIMATIONTYPE_QUATERNION).evaluate(5) as Quaternion;
		expect(halfway.toEulerAngles().y).toBeCloseTo(0.1);
	});

	test("with flat tangents matrices keep their shape", () => {
		const flat = Matrix.FromArray(new Float64Array(16));
		const keys = [
			{ frame: 0, value: new Matrix(), outTangent: flat },
			{ frame: 10, value: turnBy(2.83).toRotationMatrix(), inTangent: flat },
		];
		const halfway = animate("matrix", keys, 1, Animation.ANIMATIONTYPE_MATRIX).evaluate(5) as Matrix;
		// A pure rotation has the determinant 1. The mean of the single elements would give about
		// 0.02 here, a matrix that is squashed almost flat.
		expect(halfway.determinant()).toBeCloseTo(1);
	});

	test("matrices move by their parts", () => {
		const turned = new Vector3(0, Math.PI / 2, 0).toQuaternion().toRotationMatrix();
		const halfway = animate("matrix", line(new Matrix(), turned), 1, Animation.ANIMATIONTYPE_MATRIX).evaluate(5) as Matrix;
		// The same rule without tangents, which takes the path through `lerp`. Mean elements of a
		// quarter turn would give 0.5.
		expect(halfway.determinant()).toBeCloseTo(1);
	});
});

describe("events", () => {
	const calls: string[] = [];
	// Emptied in place, because the event actions hold on to this very array.
	beforeEach(() => void calls.splice(0));

	function play(from = 0, loop = false, speedRatio = 1) {
		const animation = animate("position.x", line(0, 10));
		// Deliberately not in the order of their frames, so that the expected lists show that
		// playing sorts them. The last one covers the frames 1 to 6.
		animation.events = [
			{ frame: 7, action: () => calls.push("late") },
			{ frame: 3, action: (frame) => calls.push(`early at ${frame}`) },
			{ frame: 0, action: () => calls.push("first") },
			{ frame: 1, end: 6, action: (frame) => calls.push(`lasting at ${frame}`) },
		];
		return scene.beginDirectAnimation(target, [animation], from, 10, loop, speedRatio);
	}

	// At speed 8 the second render lands on frame 8 and triggers three events, which all get 8 and
	// not their own frame. At speed 5 the third render reaches the end of the round, which gives
	// "late" and then "first" of the next. From frame 3, the event at 0 is over, but the one from
	// 1 to 6 still lasts.
	test.each([
		["each once and in order", () => play(), 20, ["first", "lasting at 1", "early at 3", "late"]],
		["when a frame passes over them", () => play(0, false, 8), 2, ["first", "lasting at 8", "early at 8", "late"]],
		["backwards", () => play(0, false, -1), 20, ["late", "early at 3", "lasting at 1", "first"]],
		["in every round", () => play(0, true, 5), 4, ["first", "lasting at 5", "early at 5", "late", "first", "lasting at 5", "early at 5"]],
		["from the middle, with what still lasts", () => play(3), 3, ["lasting at 3", "early at 3"]],
	])("come %s", (_, begin, frames, expected) => {
		// The table holds functions, because it is built before `beforeEach` has made a scene and
		// a target.
		begin();
		render(frames);
		expect(calls).toEqual(expected);
	});

	test("don't come when only a single frame is shown", () => {
		const animatable = play();
		animatable.pause();
		animatable.goToFrame(3);
		render(2);
		animatable.goToFrame(9);
		expect(calls).toEqual([]);
		animatable.goToFrame(4);
		animatable.restart();
		render(1);
		// Continuing at frame 4 triggers the event that lasts from 1 to 6. The one at frame 3 is
		// already past.
		expect(calls).toEqual(["lasting at 4"]);
	});
});

describe("playing", () => {
	test("starts at the first frame, ends exactly on the last and reports once", () => {
		const ended = vi.fn();
		scene.beginDirectAnimation(target, [animate("position.x", line(0, 10))], 0, 10, false, 1, ended);
		render(1);
		// The first render shows the starting frame and doesn't advance yet.
		expect(target.position.x).toBe(0);
		render(5);
		expect(target.position.x).toBeCloseTo(5);
		render(20);
		// Compared exactly: the 20 renders go far beyond the end, and the value must neither
		// overshoot nor stop just short of 10.
		expect(target.position.x).toBe(10);
		expect(ended).toHaveBeenCalledTimes(1);
		expect(scene.animatables).toEqual([]);
	});

	test.each([
		{ name: "cycle", mode: Animation.ANIMATIONLOOPMODE_CYCLE, value: 5 },
		{ name: "relative", mode: Animation.ANIMATIONLOOPMODE_RELATIVE, value: 25 },
		{ name: "constant", mode: Animation.ANIMATIONLOOPMODE_CONSTANT, value: 10 },
	])("repeats in $name mode", ({ mode, value }) => {
		scene.beginDirectAnimation(target, [animate("position.x", line(0, 10), mode)], 0, 10, true);
		// 26 renders are 25 frames: two full rounds and half of a third. Cycling gives 5, relative
		// repetition adds 10 for each full round to reach 25, and constant stays at 10.
		render(26);
		expect(target.position.x).toBeCloseTo(value);
	});

	test("repeats backwards from the last frame on", () => {
		scene.beginDirectAnimation(target, [animate("position.x", line(0, 10))], 0, 10, true, -1);
		const seen = Array.from({ length: 12 }, () => {
			render(1);
			return Math.round(target.position.x);
		});
		// The last frame of a round and the first of the next are the same moment, so after 1
		// comes 10 and frame 0 is never seen.
		expect(seen).toEqual([10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 10, 9]);
	});

	test("runs from a later frame to an earlier one, and backwards", () => {
		scene.beginDirectAnimation(target, [animate("position.x", line(0, 10))], 10, 0);
		scene.beginDirectAnimation(target, [animate("position.y", line(0, 10))], 0, 10, false, -1);
		render(4);
		// Three frames down from 10 in both cases: a reversed range and a negative speed amount to
		// the same.
		expect([target.position.x, target.position.y]).toEqual([expect.closeTo(7), expect.closeTo(7)]);
		render(10);
		expect([target.position.x, target.position.y]).toEqual([0, 0]);
	});

	test("from a frame to itself writes that frame; looping holds it", () => {
		const animations = [animate("position.x", line(0, 10))];
		scene.beginDirectAnimation(target, animations, 4, 4);
		render(1);
		expect(target.position.x).toBeCloseTo(4);
		expect(scene.animatables).toEqual([]);
		const held = scene.beginDirectAnimation(target, animations, 6, 6, true);
		render(3);
		// Overwritten from outside, to show that a held frame is written again with each render
		// and not just once.
		target.position.x = 0;
		render(1);
		expect(target.position.x).toBeCloseTo(6);
		held.stop();
		expect(scene.animatables).toEqual([]);
	});

	test("keeps the live vector and never writes into a key", () => {
		const keys = line(new Vector3(0, 0, 0), new Vector3(10, 0, 0));
		const position = target.position;
		scene.beginDirectAnimation(target, [animate("position", keys, 1, Animation.ANIMATIONTYPE_VECTOR3)], 0, 10);
		render(20);
		expect(target.position).toBe(position);
		expect(position.x).toBe(10);
		// Past the last key, `evaluate` returns the key's own vector. Had the animation stored
		// that one in the node, this line would change the key as well.
		position.x = 99;
		expect((keys[1]!.value as Vector3).x).toBe(10);
	});

	test("without animations it ends at the next step; stopping a target leaves its values", () => {
		const ended = vi.fn();
		scene.beginDirectAnimation({}, [], 0, 10, false, 1, ended);
		target.animations = [animate("position.x", line(0, 10))];
		scene.beginAnimation(target, 0, 10, true);
		render(4);
		expect(ended).toHaveBeenCalledTimes(1);
		scene.stopAnimation(target);
		render(4);
		// Four renders reach frame 3, and the four after the stop leave it there.
		expect(target.position.x).toBeCloseTo(3);
	});

	test("ends with its target, alone or with the tree it hangs in, and in a group too", () => {
		const child = new TransformNode("child", scene);
		child.parent = target;
		const group = new AnimationGroup("group", scene);
		// The child is moved in two ways, by the group and by its own animation. Both have to end
		// when its parent is disposed.
		group.addTargetedAnimation(animate("position.y", line(0, 10)), child);
		group.start(true);
		for (const node of [target, child]) {
			node.animations = [animate("position.x", line(0, 10))];
			scene.beginAnimation(node, 0, 10, true);
		}
		render(3);
		target.dispose();
		const left = [target.position.x, child.position.x, child.position.y];
		render(3);
		// Compared with the values right after the disposal, so any animation that still ran would
		// show.
		expect([target.position.x, child.position.x, child.position.y]).toEqual(left);
		expect(scene.animatables).toEqual([]);
	});

	test("a missing property or a path into the object system changes nothing", () => {
		const paths = ["missing.x", "constructor.prototype.polluted", "__proto__.polluted"];
		scene.beginDirectAnimation(
			target,
			paths.map((path) => animate(path, line(0, 1))),
			0,
			10,
		);
		render(12);
		expect("polluted" in {}).toBe(false);
	});
});

test("keys keep their values, also the one that was the object's own", () => {
	target.position.set(0, 1, 0);
	// The first key holds the live position, which the animation itself writes to. Unless the key
	// gets its own copy, the start value would move along with the node.
	const open = [
		{ frame: 0, value: target.position },
		{ frame: 10, value: new Vector3(0, 11, 0) },
	];
	scene.beginDirectAnimation(target, [animate("position", open, undefined, Animation.ANIMATIONTYPE_VECTOR3)], 0, 10, true);
	render(16);
	// Frame 15 is frame 5 of the second round, halfway between 1 and 11.
	expect(target.position.y).toBeCloseTo(6);
});

test("what waits for the end of an animation isn't told that of the scene, except for promises", async () => {
	const ended = vi.fn();
	const running = scene.beginDirectAnimation(target, [animate("position.x", line(0, 10))], 0, 10, false, 1, ended);
	const group = new AnimationGroup("film", scene);
	group.addTargetedAnimation(animate("position.y", line(0, 10)), target);
	group.onAnimationGroupEndObservable.add(ended);
	group.start();
	render(2);
	scene.dispose();
	// This must resolve although the scene is gone, or the test would hang here.
	await running.waitAsync();
	expect(ended).not.toHaveBeenCalled();
});

describe("groups", () => {
	test("return to their first frame, also after their end", () => {
		const group = new AnimationGroup("door", scene);
		group.addTargetedAnimation(animate("position.x", line(3, 10)), target);
		group.start();
		render(20);
		expect(group.isStarted).toBe(false);
		// The group has no animatables left by now, so `reset` goes through `goToFrame` with the
		// start of the range.
		group.reset();
		expect(target.position.x).toBe(3);
	});

	const make = (name: string, keys: AnimationKey[], property = "position.x") => {
		const group = new AnimationGroup(name, scene);
		group.addTargetedAnimation(animate(property, keys), target);
		return group;
	};

	test("take their range from the keys, and show a pose at once", () => {
		const group = make("walk", line(0, 10));
		expect([group.from, group.to]).toEqual([0, 10]);
		group.start(true).goToFrame(5).pause();
		// No render has happened yet: `goToFrame` writes the pose itself.
		expect(target.position.x).toBeCloseTo(5);
		expect(group.isPlaying).toBe(false);
		render(5);
		expect(target.position.x).toBeCloseTo(5);
		group.play(true);
		render(3);
		// The first render after the pause shows frame 5 again, so three renders lead to 7.
		expect(target.position.x).toBeCloseTo(7);
		group.stop();
		// A second stop finds nothing to do and must not fail.
		group.stop();
		expect(target.position.x).toBeCloseTo(7);
		expect(scene.animatables).toEqual([]);
	});

	test("keep their speed and repetition when a pose is looked at", () => {
		const group = make("walk", line(0, 10));
		group.speedRatio = 2;
		group.loopAnimation = true;
		group.goToFrame(5);
		expect(target.position.x).toBeCloseTo(5);
		// Showing a pose starts the group for a moment. Neither the settings nor the state may
		// show a trace of that.
		expect([group.speedRatio, group.loopAnimation, group.isStarted]).toEqual([2, true, false]);
	});

	test("don't blend into a pose that one goes to", () => {
		const group = make("walk", line(10, 10));
		group.targetedAnimations[0]!.animation.enableBlending = true;
		group.start();
		group.goToFrame(5);
		// A blend at the default speed would cover only a hundredth of the way from 0 to 10 in its
		// first step. Going to a frame has to show all of it.
		expect(target.position.x).toBe(10);
	});

	test("share a frame that one goes to as they share it while they play", () => {
		target.position.x = 100;
		make("a", line(10, 10)).start(true).weight = 0.5;
		const other = make("b", line(20, 20)).start(true);
		other.weight = 0.5;
		other.goToFrame(5);
		// Half of 10 and half of 20. The weights add up to 1, so the 100 that was there before has
		// no part in it.
		expect(target.position.x).toBe(15);
	});

	test("fill up with one that has no weight", () => {
		// Without a weight, it gets what the other leaves: at 0.5, 10 and 30 meet at 20, and at 1
		// nothing of it remains.
		make("idle", line(10, 10)).start(true);
		const walk = make("walk", line(30, 30)).start(true);
		const seen = [0, 0.5, 1].map((weight) => {
			walk.weight = weight;
			render(2);
			return target.position.x;
		});
		expect(seen).toEqual([10, 20, 30]);
	});

	test("mix by weight", () => {
		make("a", line(10, 10)).start(true).weight = 0.25;
		make("b", line(30, 30)).start(true).weight = 0.75;
		render(3);
		// A quarter of 10 and three quarters of 30.
		expect(target.position.x).toBeCloseTo(25);
	});

	test("end once, when all their animations have ended", () => {
		const group = make("walk", line(0, 10));
		const other = new TransformNode("other", scene);
		group.addTargetedAnimation(animate("position.y", line(0, 20)), other);
		const ended = vi.fn();
		group.onAnimationGroupEndObservable.add(ended);
		group.start();
		// Ends one of the two animatables. The group still has the other, so it may not report
		// yet.
		other.dispose();
		expect(ended).not.toHaveBeenCalled();
		render(20);
		expect(ended).toHaveBeenCalledTimes(1);
	});

	test("come back from a record with the targets that are there", () => {
		const group = make("walk", [
			{ frame: 0, value: 0, outTangent: 2 },
			{ frame: 10, value: 10 },
		]);
		const gone = new TransformNode("gone", scene);
		group.addTargetedAnimation(animate("scaling", line(Vector3.Zero(), Vector3.One()), 0, 1), gone);
		// Through text and back, so that only what survives in a file is compared.
		const record = JSON.parse(JSON.stringify(group.serialize()));
		// The ids are part of the record, so the group that was read has those of the first one.
		expect(AnimationGroup.Parse(record, scene).serialize()).toEqual(record);
		gone.dispose();
		// This call searches the scene afresh, no longer finds the disposed node and leaves out
		// its animation.
		expect(AnimationGroup.Parse(record, scene).targetedAnimations.map(({ target }) => target)).toEqual([target]);
	});

	test("normalise to a common range", () => {
		const group = make("walk", [
			{ frame: 5, value: 3 },
			{ frame: 8, value: 4 },
		]);
		// The new keys at both ends repeat the nearest value, and the keys in between stay as they
		// are.
		group.normalize(0, 20);
		expect(group.targetedAnimations[0]!.animation.getKeys().map((key) => [key.frame, key.value])).toEqual([
			[0, 3],
			[5, 3],
			[8, 4],
			[20, 4],
		]);
	});

	test("move to another hierarchy by name", () => {
		const root = new TransformNode("root", scene);
		// Has the same name as the global target but hangs below another root, so only the
		// hierarchy tells the two apart.
		const twin = new TransformNode("target", scene);
		twin.parent = root;
		const group = new AnimatorAvatar("avatar", root).retargetAnimationGroup(make("walk", line(0, 10)), { animationGroupName: "run" });
		group.start().goToFrame(10);
		expect([twin.position.x, target.position.x]).toEqual([10, 0]);
		expect(scene.getAnimationGroupByName("run")).toBe(group);
	});
});

test("copies of a recording share its keys until somebody asks for them", () => {
	// 100 keys are more than the 64 up to which lists are copied for each animation, so these are
	// shared.
	const keys = () => Array.from({ length: 100 }, (_, frame) => ({ frame, value: new Vector3(frame, 0, 0) }));
	const walk = animate("position", keys(), undefined, Animation.ANIMATIONTYPE_VECTOR3);
	const [first, second] = [walk.clone(), walk.clone().clone()];
	expect(second._readKeys()).toBe(first._readKeys());
	// Asking for the keys gives this animation its own copy first, so the change at frame 5
	// reaches no other.
	(first.getKeys()[5]!.value as Vector3).x = 50;
	(walk.getKeys()[6]!.value as Vector3).x = 60;
	const at = (animation: Animation) => [5, 6].map((frame) => (animation.evaluate(frame) as Vector3).x);
	// The last clone is made after the change at frame 6. The list kept for copies no longer
	// matches then, so a new one is made that has the 60.
	expect([walk, first, second, walk.clone()].map(at)).toEqual([
		[5, 60],
		[50, 6],
		[5, 6],
		[5, 60],
	]);
	const record = JSON.parse(JSON.stringify(walk.serialize()));
	const [one, other] = [Animation.Parse(record), Animation.Parse(record)];
	// Both were read from the same record object, by whose list of keys the finished list is
	// remembered.
	expect(one._readKeys()).toBe(other._readKeys());
	(one.getKeys()[5]!.value as Vector3).x = 50;
	expect([one, other].map(at)).toEqual([
		[50, 60],
		[5, 60],
	]);
});

test("an animation comes back from its record", () => {
	const animation = animate("material.diffuseColor", line(new Color3(1, 0, 0), new Color3(0, 0, 1)), 0, Animation.ANIMATIONTYPE_COLOR3);
	animation.setEasingFunction(new CubicEase());
	const record = JSON.parse(JSON.stringify(animation.serialize()));
	// Node kinds of other packages look the class up by its name.
	expect((GetClass("KORVALE.Animation") as typeof Animation).Parse(record).serialize()).toEqual(record);
});

test("an easing that a file makes up is left out, and can't change what all objects share", () => {
	const record = animate("position.x", line(0, 1)).serialize();
	// Every object inherits something called `constructor`, so a careless lookup by type would
	// find a function that is no easing.
	expect(Animation.Parse({ ...record, easing: { type: "constructor", mode: 0 } }).getEasingFunction()).toBeNull();
	// Parsed from text, because `__proto__` in an object literal would set the prototype, whereas
	// `JSON.parse` makes it an ordinary property. Of all these, only the type, the mode and the
	// amplitude may come through.
	const easing = JSON.parse('{ "type": "BackEase", "mode": 1, "amplitude": 3, "ease": 1, "__proto__": {} }');
	expect(Animation.Parse({ ...record, easing }).serialize().easing).toEqual({ type: "BackEase", mode: 1, amplitude: 3 });
});
