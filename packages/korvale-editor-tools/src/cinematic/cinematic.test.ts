/*
 * Plays cinematics on an engine that draws nothing, and compares what they do to nodes, particles,
 * a physics body and sounds at given frames. Before each test there is a new scene with one node,
 * the door, at x = 100, so an expected 100 means that nothing has moved it. Most tests hand live
 * objects to the generator; those for files parse stored records first and then play what was
 * read.
 */
import {
	Animation,
	AnimationGroup,
	Color3,
	FreeCamera,
	Matrix,
	MeshBuilder,
	NullEngine,
	ParticleSystem,
	type PlainRecord,
	Quaternion,
	Scene,
	TransformNode,
	Vector3,
} from "korvale";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { type Cinematic, type CinematicTrack, generateCinematicAnimationGroup, parseCinematic } from "./index.ts";

let scene: Scene;
let door: TransformNode;
beforeEach(() => {
	scene = new Scene(new NullEngine());
	// Animations then advance by the same step with each render, whatever the clock says. The
	// loops below rely on this when they count renders as frames.
	scene.useConstantAnimationDeltaTime = true;
	door = new TransformNode("door", scene);
	door.position.x = 100;
	door.id = "door";
});

const cinematic = (...tracks: CinematicTrack[]): Cinematic => ({ name: "Film", framesPerSecond: 60, outputFramesPerSecond: 60, tracks });

/** Moves the door from one position to another within its frames 0 to 20. */
function makeGroup(name: string, from: number, to: number): AnimationGroup {
	// With 0 and 20 as positions, the door's x equals the frame of the group, so expected values
	// can be read as group frames.
	const group = new AnimationGroup(name, scene);
	const animation = new Animation("x", "position.x", 60, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([
		{ frame: 0, value: from },
		{ frame: 20, value: to },
	]);
	group.addTargetedAnimation(animation, door);
	return group;
}

/**
 * By default the group's 20 frames play once at normal speed: play(10) fills the frames 10 to 30
 * of the cinematic.
 */
const play = (frame: number, more: object = {}) => ({ type: "group" as const, frame, speed: 1, startFrame: 0, endFrame: 20, ...more });
/**
 * Value and frame are equal and the slope is 1, so the curve between the keys is a straight line:
 * 5 at frame 5.
 */
const straight = (from: number, to: number) =>
	[from, to].map((frame) => ({ type: "key" as const, frame, value: frame, inTangent: 1, outTangent: 1 }));
/**
 * Keys at the frames 10 and 30, the span of play(10). Both tangents equal the slope between them,
 * which makes the fade linear: fade(1, 0) is 0.75 at frame 15.
 */
const fade = (from: number, to: number) =>
	[from, to].map((value, index) => ({
		type: "key" as const,
		frame: 10 + 20 * index,
		value,
		inTangent: (to - from) / 20,
		outTangent: (to - from) / 20,
	}));

describe("a frame is a frame", () => {
	// The tracks come from functions because the table is built before any scene or door exists.
	// The last column maps frames of the cinematic to the door's x. At double speed a run takes 10
	// frames, so frame 21 is one frame into the second run and gives 2. In the fade, frame 15
	// gives 0.75 * 10 + 0.25 * 20 = 12.5. A group with weight 0.5 leaves the other half to the
	// door's own position: 0.5 * 0 + 0.5 * 100 = 50.
	const cases: [string, () => CinematicTrack[], Record<number, number>][] = [
		[
			"a group that plays once",
			() => [{ animationGroup: makeGroup("a", 0, 20), animationGroups: [play(10)] }],
			{ 5: 100, 10: 0, 15: 5, 30: 20, 45: 20 },
		],
		[
			"three times, at double speed",
			() => [{ animationGroup: makeGroup("a", 0, 20), animationGroups: [play(10, { repeatCount: 2, speed: 2 })] }],
			{ 12: 4, 21: 2, 39: 18, 40: 20, 45: 20 },
		],
		[
			"backwards, at half speed, a part of it",
			() => [{ animationGroup: makeGroup("a", 0, 20), animationGroups: [play(10, { speed: -0.5, startFrame: 5, endFrame: 15 })] }],
			{ 10: 15, 20: 10, 30: 5, 45: 5 },
		],
		[
			"two that fade into each other",
			() => [
				{ animationGroup: makeGroup("a", 10, 10), animationGroups: [play(10)], animationGroupWeight: fade(1, 0) },
				{ animationGroup: makeGroup("b", 20, 20), animationGroups: [play(10)], animationGroupWeight: fade(0, 1) },
			],
			{ 5: 100, 10: 10, 15: 12.5, 20: 15, 30: 20, 45: 20 },
		],
		[
			"half a group",
			() => [{ animationGroup: makeGroup("a", 0, 0), animationGroups: [play(10)], animationGroupWeight: fade(0.5, 0.5) }],
			{ 20: 50, 45: 50 },
		],
		[
			"a group between keys of the same property",
			() => [
				{ node: door, propertyPath: "position.x", keyFrameAnimations: straight(0, 50) },
				{ animationGroup: makeGroup("a", 0, 20), animationGroups: [play(10)] },
			],
			{ 5: 5, 15: 5, 30: 20, 31: 31, 45: 45 },
		],
		[
			"a cut",
			() => [
				{
					node: door,
					propertyPath: "position.x",
					keyFrameAnimations: [
						{ type: "key", frame: 0, value: 0, outTangent: 1 },
						{ type: "cut", key1: { frame: 20, value: 20, inTangent: 1 }, key2: { frame: 20, value: 80 } },
						{ type: "key", frame: 40, value: 90 },
					],
				},
			],
			{ 5: 5, 19: 19, 20: 80, 30: 85, 45: 90 },
		],
	];

	test.each(cases)("%s", (_, makeTracks, expected) => {
		// The event has no data and does nothing; it stretches the cinematic to frame 50, so that
		// positions after the last group or key can be checked.
		const tracks = [...makeTracks(), { keyFrameEvents: [{ type: "event" as const, frame: 50 }] }];
		const group = generateCinematicAnimationGroup(cinematic(...tracks), scene);
		// Forwards, then backwards: the result of seeking must not depend on the frame before.
		// Going back to 5 has to return the door to 100 even though a group has moved it since.
		for (const frame of [...Object.keys(expected), ...Object.keys(expected).reverse()].map(Number)) {
			group.goToFrame(frame);
			expect(door.position.x, `sought at ${frame}`).toBeCloseTo(expected[frame]!, 5);
		}
		// Playback from 12 begins in the middle of a group that starts at 10. Expected frames
		// before the start are never reached and so not compared.
		for (const start of [0, 12]) {
			door.position.x = 100;
			group.start(false, 1, start).goToFrame(start);
			for (let frame = start; frame <= 50; frame++) {
				scene.render();
				if (frame in expected) {
					expect(door.position.x, `played from ${start} to ${frame}`).toBeCloseTo(expected[frame]!, 5);
				}
			}
		}
	});

	test("cuts of a camera, or of what carries it, begin another shot; others don't", () => {
		const crane = new TransformNode("crane", scene);
		const camera = new FreeCamera("camera", Vector3.Zero(), scene);
		camera.parent = crane;
		const jump = (node: TransformNode | FreeCamera, frame: number) => ({
			...{ node, propertyPath: "position.x" },
			keyFrameAnimations: [{ type: "cut" as const, key1: { frame, value: 0 }, key2: { frame, value: 9 } }],
		});
		// The spy still calls the real method. Its list of calls grows over the whole run, so each
		// entry of `cuts` is the total up to that frame.
		const cut = vi.spyOn(camera, "cut");
		const group = generateCinematicAnimationGroup(cinematic(jump(door, 5), jump(camera, 10), jump(crane, 20)), scene);
		group.start();
		const cuts = Array.from({ length: 21 }, () => {
			scene.render();
			return cut.mock.calls.length;
		});
		// The door's jump at frame 5 adds nothing, as the camera doesn't hang on it. The camera's
		// own jump counts at 10, that of its parent at 20.
		expect([9, 10, 19, 20].map((frame) => cuts[frame])).toEqual([0, 1, 1, 2]);
	});

	test("scripts may move an object while no group does", () => {
		const group = generateCinematicAnimationGroup(
			cinematic(
				{ animationGroup: makeGroup("a", 0, 20), animationGroups: [play(10)] },
				{
					keyFrameEvents: [{ type: "event", frame: 50 }],
				},
			),
			scene,
		);
		group.start();
		const indices: number[] = [];
		for (let frame = 0; frame < 40; frame++) {
			scene.render();
			indices.push(door.position.x);
			// Acts as the script, after each render. The next render either leaves the 7, as at
			// frames 5 and 35, or overwrites it while the group plays from 10 to 30: at frame 15
			// with 5.
			door.position.x = 7;
		}
		expect([indices[5], indices[15], indices[35]]).toEqual([7, 5, 7]);
	});
});

test("events switch particles, and push the bodies of a model", () => {
	const smoke = new ParticleSystem("smoke", 10, scene);
	const barrel = MeshBuilder.CreateBox("barrel", {}, scene);
	// The event names the door, but only its child has a body. The impulse has to find it among
	// the descendants.
	barrel.parent = door;
	const applyImpulse = vi.fn();
	Object.assign(barrel, { physicsBody: { applyImpulse } });
	const push = { type: "apply-impulse", radius: 0, mesh: door, force: Vector3.Up(), contactPoint: Vector3.Zero() } as const;
	const switchOn = { type: "set-enabled", value: true, node: smoke } as const;
	// The index serves as frame: the particles are switched on at frame 0, the push follows at 1.
	const keyFrameEvents = [switchOn, push].map((data, frame) => ({ type: "event" as const, frame, data }));
	generateCinematicAnimationGroup(cinematic({ keyFrameEvents }), scene).start();
	for (let frame = 0; frame < 3; frame++) {
		scene.render();
	}
	expect([smoke.isStarted, applyImpulse.mock.calls.length]).toEqual([true, 1]);
});

test("events happen at their frames, and sounds play their part of the file", () => {
	const sound = { volume: 0.3, play: vi.fn(), stop: vi.fn() };
	const group = generateCinematicAnimationGroup(
		cinematic(
			{ sound, sounds: [{ type: "sound", frame: 5, speed: 1, startFrame: 30, endFrame: 60 }] },
			{
				keyFrameEvents: [
					{ type: "event", frame: 3, data: { type: "event", eventName: "swell" } },
					{ type: "event", frame: 8, data: { type: "set-enabled", value: false, node: door } },
				],
			},
		),
		scene,
	);
	const heard: string[] = [];
	group.onEventObservable.add((name) => heard.push(name));
	// Seeking past both events and the start of the sound must trigger none of them; only playing
	// does.
	group.goToFrame(20);
	expect([heard, door.isEnabled(), sound.play.mock.calls]).toEqual([[], true, []]);
	group.start();
	for (let frame = 0; frame < 10; frame++) {
		scene.render();
	}
	expect([heard, door.isEnabled(), sound.volume]).toEqual([["swell"], false, 0.3]);
	// Seconds, from frames at 60 per second: 30 / 60 = 0.5 is the offset, and (60 - 30) / 60 = 0.5
	// the length.
	expect(sound.play.mock.calls).toEqual([[{ startOffset: 0.5, duration: 0.5 }]]);
	// Frame 20 is 15 frames into the sound, which puts the file at frame 45. Resuming therefore
	// plays from 45 / 60 = 0.75 for the remaining 0.25 seconds.
	group.start(false, 1, 20).pause();
	expect(sound.stop).toHaveBeenCalled();
	group.play();
	scene.render();
	expect(sound.play.mock.lastCall).toEqual([{ startOffset: 0.75, duration: 0.25 }]);
});

test("the music of a cinematic rests while its speed is 0", () => {
	scene.useConstantAnimationDeltaTime = false;
	const keepInStep = vi.fn<(scene: Scene, getTime: () => unknown) => void>();
	const sound = { volume: 1, play: vi.fn(), stop: vi.fn(), keepInStep };
	const sounds = [{ type: "sound" as const, frame: 0, speed: 1, startFrame: 0, endFrame: 60 }];
	const group = generateCinematicAnimationGroup(cinematic({ sound, sounds }), scene).start();
	scene.render();
	// The second argument is a function that can be asked at any time. It gives null while the
	// speed is 0, and the same position as before once the speed is back.
	const getTime = keepInStep.mock.lastCall![1];
	expect(getTime()).toBe(0);
	group.speedRatio = 0;
	expect(getTime()).toBeNull();
	group.speedRatio = 1;
	expect(getTime()).toBe(0);
});

test.each([
	["number", "position.x", 3, 3],
	["vector", "position", [1, 2, 3], new Vector3(1, 2, 3)],
	["quaternion", "rotationQuaternion", [0, 1, 0, 0], new Quaternion(0, 1, 0, 0)],
	["colour", "metadata.color", [0, 0.5, 1], new Color3(0, 0.5, 1)],
	["matrix", "metadata.matrix", Matrix.Translation(1, 2, 3).asArray(), Matrix.Translation(1, 2, 3)],
])("reads a %s with its tangents from the file, and shows it", (_, propertyPath, stored, value) => {
	// Three numbers can be a vector or a colour, and the record doesn't say which. The properties
	// hold values of the right kind before the file is read.
	door.rotationQuaternion = new Quaternion();
	door.metadata = { color: new Color3(), matrix: new Matrix() };
	const key = { type: "key", frame: 0, value: stored, inTangent: null };
	const read = parseCinematic(cinematic({ node: "door", propertyPath, keyFrameAnimations: [key] } as never) as PlainRecord, scene);
	expect(read.tracks[0]!.keyFrameAnimations).toEqual([{ ...key, value }]);
	generateCinematicAnimationGroup(read, scene).goToFrame(0);
	const shown = propertyPath.split(".").reduce<PlainRecord>((object, name) => object[name], door as PlainRecord);
	expect(shown).toEqual(value);
});

describe("damaged files", () => {
	const faults: string[] = [];
	const context = { getSound: () => null, tell: (fault: string) => void faults.push(fault) };
	beforeEach(() => void faults.splice(0));
	const key = (frame: unknown, value: unknown) => ({ type: "key", frame, value });

	// These faults reject the whole record, unlike those of the next test, which cost only single
	// keys, groups or tracks.
	test.each([
		["no list of tracks", { tracks: {} }, "list of tracks"],
		["an unknown kind of key", { tracks: [{ soundVolume: [{ type: "curve" }] }] }, "Unknown key frame type: curve"],
	])("with %s can't be read", (_, record, reason) => {
		expect(() => parseCinematic(record, scene, context)).toThrow(reason);
	});

	// Track 1 loses three keys, for a frame that is text, a negative frame and a list as value;
	// the other two are sorted by frame. Tracks 2 and 3 have no usable target and vanish. Track 4
	// loses the groups with speed 0 and with a billion repeats. That makes seven faults, with
	// tracks counted from 1.
	test("open with what is sound in them, and say what isn't", () => {
		const read = parseCinematic(
			{
				tracks: [
					{ node: "door", propertyPath: "position.x", keyFrameAnimations: [key(9, 9), key("two", 2), key(-1, 1), key(3, [3]), key(1, 1)] },
					{ node: "gone", propertyPath: "position" },
					{ node: "door", propertyPath: "__proto__.x" },
					{ animationGroups: [play(0, { speed: 0 }), play(0, { repeatCount: 1e9 }), play(4)] },
				],
			},
			scene,
			context,
		);
		expect(
			read.tracks.map(({ keyFrameAnimations, animationGroups }) =>
				(keyFrameAnimations ?? animationGroups)?.map((key) => "frame" in key && key.frame),
			),
		).toEqual([[1, 9], [4]]);
		expect(faults.map((fault) => fault.slice(0, 7))).toEqual(["Track 1", "Track 1", "Track 1", "Track 2", "Track 3", "Track 4", "Track 4"]);
		generateCinematicAnimationGroup(read, scene).goToFrame(5);
		// Halfway between the surviving keys, 1 at frame 1 and 9 at frame 9.
		expect(door.position.x).toBe(5);
	});
});
