/*
 * Tests the tweens on a scene with the null engine, which draws nothing, so that animations
 * advance only when a test renders. The registry is shared by all tests here and is also looked at
 * directly. A tween ends through its promise, so what depends on its end is checked after an
 * await.
 */
import { NullEngine, Scene, Vector3 } from "korvale";
import { beforeEach, expect, test, vi } from "vitest";
import { Tween } from "./tween.ts";
import { tweensMap } from "./tween-registry.ts";

let scene: Scene;

beforeEach(() => {
	scene = new Scene(new NullEngine());
	scene.useConstantAnimationDeltaTime = true;
	// The last test sets this to null, so it is set anew before each.
	Tween.Scene = scene;
	Tween.killAllTweens();
});

/** Sixty frames a second. */
const render = (frames: number) => {
	for (let frame = 0; frame < frames; frame++) {
		scene.render();
	}
};

test("a property moves to its value in the given time, and awaiting the tween waits for that", async () => {
	const target = { position: new Vector3(0, 0, 0), size: 1 };
	const [onComplete, onUpdate] = [vi.fn(), vi.fn()];
	// The position ends at frame 30, the size after its delay at 60 × (0.5 + 0.5) = 60. So 16
	// frames bring the position about halfway, and 66 pass both ends.
	const tween = Tween.create(target, 0.5, { position: new Vector3(10, 0, 0), size: { from: 2, to: 4, delay: 0.5 }, onComplete, onUpdate });
	expect(target.size).toBe(2);
	render(16);
	expect(target.position.x).toBeGreaterThan(4);
	expect(target.position.x).toBeLessThan(6);
	render(50);
	expect(target).toMatchObject({ position: { x: 10 }, size: 4 });
	await tween;
	expect(onComplete).toHaveBeenCalledOnce();
	expect(onUpdate.mock.calls.length).toBeGreaterThan(50);
	expect(tweensMap.size).toBe(0);
});

test("without time the value is there at once; unknown properties and equal values are passed over", () => {
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	const target = { x: 1, y: 5, scale: new Vector3(1, 1, 1) };
	const tween = Tween.create(target, 0, { x: 3, "no.such": 1 });
	expect(target.x).toBe(3);
	expect(warn).toHaveBeenCalledOnce();
	// The new vector is another object, but its `equals` finds the same value, so no track is
	// made.
	expect(Tween.create(target, 1, { y: 5, scale: new Vector3(1, 1, 1) }).animatables[0]!.animations).toEqual([]);
	tween.stop();
});

test("tweens of an object can be stopped", async () => {
	const [one, other] = [{ x: 0 }, { x: 0 }];
	const onComplete = vi.fn();
	const tween = Tween.create(one, 1, { x: 10, onComplete });
	expect(Tween.killTweensOf([one, other])).toBe(true);
	// The first call has already removed the entry, without waiting for the promise.
	expect(Tween.killTweensOf(one)).toBe(false);
	await tween;
	expect(onComplete).toHaveBeenCalledOnce();
	render(3);
	expect(one.x).toBeLessThan(1);
	expect(() => {
		Tween.Scene = null;
		Tween.create(one, 1, { x: 2 });
	}).toThrow("Scene not available for tween");
});
