/*
 * Runs scenes with camera effects in one browser page that all tests share, and checks the plain
 * numbers that it returns. The page's open call creates the engine that the other calls draw with,
 * so it has to come first. Each call makes its own scenes and disposes of them at the end.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./cameraEffects.page.ts")>;

beforeAll(async () => {
	page = await openTestPage("packages/korvale/src/draw/effects/cameraEffects.page.ts");
	await page.call("open");
});
afterAll(() => page.close());

test("whatever the camera is like, effects get the image as it would be without them", async () => {
	const differences = await page.call("compareCameras");
	for (const [camera, difference] of Object.entries(differences)) {
		expect(difference, camera).toBeLessThan(4); // edges are rougher
	}
});

test("each camera has its own effects, and one switch turns all off", async () => {
	const { dark, other, off, ...again } = await page.call("alternateCameras");
	// The background is 0.5 grey, which is 128 of 255 when no effect touches it.
	expect(other).toEqual([128, 128, 128]);
	expect(dark![0]).toBeLessThan(60);
	expect(again["dark again"]).toEqual(dark);
	expect(off).toEqual(other);
});

test("a light that is far too bright leaves white, not holes", async () => {
	// This is the lowest channel of three pixels on the box, so a single dark one fails.
	expect(await page.call("overexpose")).toBe(255);
});

test("the selection outline lies over all effects", async () => {
	const { plain, dark } = await page.call("drawOutlineOver");
	// Steps of 16 let small differences pass: 200 and 203 both give 13.
	expect(dark.map((value) => Math.round(value / 16))).toEqual(plain.map((value) => Math.round(value / 16)));
});

test("a scene that lies over another keeps its effects to itself", async () => {
	const { below, own } = await page.call("lieOver");
	expect(below).toEqual([0, 0, 255]);
	expect(own[0]).toBeGreaterThan(150);
});

test("a still image rests, moving grain goes on", async () => {
	const { still, moving } = await page.call("rest");
	expect(still).toBe(0);
	// The page stops counting at three frames, so this doesn't depend on how fast the machine
	// draws.
	expect(moving).toBeGreaterThan(2);
});

test("switching cameras and effects for long leaves nothing behind", async () => {
	const { early, late } = await page.call("workLong");
	expect(late).toEqual(early);
});

test("effects are back after the GPU was reset", async () => {
	const { before, after } = await page.call("readAfterReset");
	// Without effects it would be 128, so this shows that they were on before the reset.
	expect(before[0]).toBeLessThan(100);
	expect(after).toEqual(before);
});
