/*
 * Checks the timeline's helpers without a page: texts and steps computed from frames, the paths
 * offered for animation, the fit of a track, the change to Euler angles, and playback. Each test
 * gets a fresh scene on an engine that draws nothing. No render loop is waited for: the playback
 * test renders and calls the engine's loops by hand, so it stays synchronous.
 */
import { Animation, MeshBuilder, NullEngine, PointLight, Scene, StandardMaterial, Vector3 } from "korvale";
import { beforeEach, expect, test } from "vitest";
import { getAllAnimatableProperties } from "./animatable-properties.ts";
import { fitsTrack, readAnimatedValue, rotateByEulerAngles } from "./animated-value.ts";
import { describeTime, getTickStep, toWholeFrame } from "./frames.ts";
import { RunningTime } from "./running-time.ts";

let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	// Animations advance by a fixed step per render, so the playback test doesn't depend on the
	// speed of the machine.
	scene.useConstantAnimationDeltaTime = true;
});

test.each([
	[5430, "1 min 30.5 s"],
	[3600, "1 min 0.0 s"],
	[3599, "60.0 s"],
	[0, "0.0 s"],
])("frame %d reads %s", (frame, text) => {
	expect(describeTime(frame)).toBe(text);
});

test("frames are rounded halves upwards, and never lie before the start", () => {
	expect([62.5, 62.49, -0.4, -8].map(toWholeFrame)).toEqual([63, 62, 0, 0]);
	expect(describeTime(4500, { digits: 2, gap: "" })).toBe("1min15.00s");
});

test("the numbers of a ruler have room at every scale", () => {
	for (let scale = 0.1; scale <= 20; scale += 0.1) {
		const step = getTickStep(scale);
		// Six digits: an hour and more.
		expect(step * scale).toBeGreaterThanOrEqual(56);
		// The widest gap arises where 2 is just too small and 5 is taken: nearly 2.5 × 56 = 140
		// pixels.
		expect(step * scale).toBeLessThan(150);
		expect(Number.isInteger(step)).toBe(true);
	}
});

test("a mesh offers its properties, each before its parts, but not the number by which files find it", () => {
	const box = MeshBuilder.CreateBox("box", {}, scene);
	box.material = new StandardMaterial("wood", scene);
	const paths = getAllAnimatableProperties(box);
	expect(paths.slice(0, 5)).toEqual(["position", "position.x", "position.y", "position.z", "rotation"]);
	expect(paths).toContain("material.diffuseColor.r");
	expect(paths.filter((path) => path.includes("uniqueId"))).toEqual([]);
});

test("a track fits only a property of its type", () => {
	const track = new Animation("position", "position", 60, Animation.ANIMATIONTYPE_FLOAT);
	const box = MeshBuilder.CreateBox("box", {}, scene);
	expect(fitsTrack(box, track)).toBe(false);
	track.dataType = Animation.ANIMATIONTYPE_VECTOR3;
	expect(fitsTrack(box, track)).toBe(true);
	track.targetProperty = "rotation";
	expect(fitsTrack(new PointLight("lamp", Vector3.Zero(), scene), track)).toBe(false);
	expect(readAnimatedValue(box, "material.alpha")).toBeUndefined();
	expect(readAnimatedValue(box, "constructor.name")).toBeUndefined();
});

test("a node that a quaternion turns changes over to the same angles, and back", () => {
	const box = MeshBuilder.CreateBox("box", {}, scene);
	const quaternion = new Vector3(0.5, 1, 0.25).toQuaternion();
	box.rotationQuaternion = quaternion;
	const before = box.computeWorldMatrix(true).clone();
	// Only the first part of the path counts, so all three angles are taken over, not just y.
	const rotateBack = rotateByEulerAngles(box, "rotation.y");
	expect([box.rotationQuaternion, box.rotation.y]).toEqual([null, expect.closeTo(1, 5)]);
	expect(box.computeWorldMatrix(true).asArray()).toEqual(before.asArray().map((value) => expect.closeTo(value, 5)));
	rotateBack();
	expect(box.rotationQuaternion).toBe(quaternion);
	expect(box.rotation.y).toBe(0);
});

test("the running time goes on by a frame in a sixtieth of a second, and rests at the end", () => {
	const time = new RunningTime();
	const shown: number[] = [];
	time.start(scene, 10, 13, (frame) => shown.push(Math.round(frame)));
	// Three reports from eight rounds: frame 10 is where it starts, and the resting time no longer
	// changes.
	for (let frame = 0; frame < 8; frame++) {
		// Rendering moves the animated number; the loops then report it.
		scene.render();
		for (const loop of scene.getEngine().activeRenderLoops) {
			loop();
		}
	}
	expect(shown).toEqual([11, 12, 13]);
	time.stop();
	expect(scene.getEngine().activeRenderLoops).toEqual([]);
});
