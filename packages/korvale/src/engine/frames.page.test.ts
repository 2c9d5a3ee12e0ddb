/*
 * Checks pixels, canvas sizes, frame counts and memory of an engine that draws in a real page. One
 * page is opened for all tests, and each test calls scenarios in it by name and compares the plain
 * data that comes back. The scenarios share the page module's engine and scene, so they must run
 * one after another.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

const red = [255, 0, 0, 255];
const green = [0, 255, 0, 255];

let frames: TestPage<typeof import("./frames.page.ts")>;

beforeAll(async () => {
	frames = await openTestPage<typeof import("./frames.page.ts")>("packages/korvale/src/engine/frames.page.ts");
});

afterAll(() => frames.close());

test("two views show one scene from two cameras, each in its own size", async () => {
	expect(await frames.call("showTwoViews")).toEqual({ main: red, inset: green, sizes: [200, 100, 60, 60] });
});

test("frames that take long come to their canvases later, the right way up", async () => {
	// The boxes have moved up before the last reading, at 30% and 70% of the height, so an
	// upside-down frame would give black first.
	const black = [0, 0, 0, 255];
	expect(await frames.call("showSlowViews")).toEqual({ main: [red, black], inset: [green, black] });
});

test("a view shows what changes while another one always has something new", async () => {
	// The scenario gives up at 60 frames, so 60 means that the change never showed.
	expect(await frames.call("changeBesideRestlessView")).toBeLessThan(60);
});

test("a view that returns to its canvas fills it, though its size has changed meanwhile", async () => {
	expect(await frames.call("returnToLowerCanvas")).toEqual(red);
});

test("three views take turns if all of them always have something new", async () => {
	expect(await frames.call("waitForRestlessViews")).toBeLessThan(60);
});

test("with software rendering, an edit costs one look at the scene", async () => {
	expect(await frames.call("countLooksAtEdit")).toBe(1);
});

test("a sized frame has exactly the size asked for, and the view keeps its own", async () => {
	expect(await frames.call("takeSizedScreenshot", 1280, 720)).toEqual({
		size: [1280, 720],
		middle: red,
		view: [200, 100],
		viewMiddle: red,
	});
});

test("a canvas can be used by fifty engines in a row, without growth", async () => {
	const session = await frames.page.context().newCDPSession(frames.page);
	const measure = async () => {
		await session.send("HeapProfiler.collectGarbage");
		return (await session.send("Runtime.getHeapUsage")).usedSize;
	};
	// Ten engines run first, so that what is allocated only once isn't counted as growth. The 50
	// after them may then keep less than 40,000 bytes each on average.
	await frames.call("reuseCanvas", 10);
	const before = await measure();
	expect(await frames.call("reuseCanvas", 50)).toEqual(red);
	expect((await measure()) - before).toBeLessThan(2_000_000);
}, 180_000);

// Each number is one engine, disposed of that many milliseconds after it began to open: [20, 0, 5]
// ends three before a fourth draws.
test.each([[[0]], [[5]], [[0, 0]], [[20, 0, 5]]])(
	"an engine draws after others that have ended while they opened, %j ms after their start",
	async (delays) => {
		expect(await frames.call("replaceOpeningEngines", delays)).toEqual(red);
	},
);

test("a viewer shows a model in the middle, and its shadow on the ground", async () => {
	const { model, shadow, ground } = await frames.call("showModel");
	const sum = (pixel: number[]) => pixel[0]! + pixel[1]! + pixel[2]!;
	expect(model[0]! - model[2]!).toBeGreaterThan(50);
	expect(Math.abs(ground[0]! - ground[2]!)).toBeLessThan(30);
	expect(sum(shadow)).toBeLessThan(sum(ground) * 0.9);
});

test("what is taken out and added back, in any order, gives the same image", async () => {
	const { empty, ...rest } = await frames.call("removeAndAddBack");
	// If taking things out changed hardly a pixel, an equal image afterwards would prove nothing.
	expect(empty).toBeGreaterThan(500);
	expect(rest).toEqual({ after: 0, instances: 1, meshes: 4 });
});

// The visible canvas ends at 120 by 60 CSS pixels with a device pixel ratio of 2, hence 240 by
// 120. The offscreen one skips those causes and stays at 128 by 64.
test.each([
	{ name: "one view", webgpu: false, hasInset: false, size: [240, 120] },
	{ name: "two views", webgpu: false, hasInset: true, size: [240, 120] },
	{ name: "WebGPU", webgpu: true, hasInset: false, size: [128, 64] },
])("an untouched scene draws nothing, and everything that changes the picture brings one: $name", async ({ webgpu, hasInset, size }) => {
	const counted = await frames.call("countFrames", { webgpu, hasInset });
	// Null where the machine doesn't offer WebGPU.
	expect(counted).toEqual(counted && { wrong: [], isMoving: true, size });
});
