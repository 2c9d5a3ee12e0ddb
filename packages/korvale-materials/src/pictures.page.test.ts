/*
 * Checks the materials by the pictures they give in a test page, once with WebGL and once with
 * WebGPU. The page is opened before the tests of each run and shared by them, so they work on the
 * same state. Each test calls functions of the page by name and compares the numbers that come
 * back.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";

type Pictures = typeof import("./pictures.page.ts");

describe.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name", ({ webgpu }) => {
	let page: TestPage<Pictures>;
	let isOffered = false;
	beforeAll(async () => {
		page = await openTestPage<Pictures>("packages/korvale-materials/src/pictures.page.ts");
		isOffered = await page.call("open", webgpu);
	});
	afterAll(() => page.close());

	test("every value shows in the next picture, nothing else changes it, and files keep them all", async ({ skip }) => {
		// What open returned decides this: a machine without the graphics interface skips the
		// tests and doesn't fail them.
		skip(!isOffered, "this machine doesn't offer it");
		const wrong: string[] = [];
		for (const name of await page.call("caseNames")) {
			const { changed, still, reread } = await page.call("tryCase", name);
			// A change has to reach 0.2, while an untouched or reread picture may differ by at
			// most 0.01. Failures are gathered, so one run names every wrong case.
			if (changed < 0.2 || still > 0.01 || reread > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one, ${reread.toFixed(2)} from its file`);
			}
		}
		expect(wrong).toEqual([]);
	}, 240_000);

	test("what flows goes on by itself, and materials that share a shader keep their own colours", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("findStanding")).toEqual([]);
		const [top, bottom] = await page.call("shareShader");
		// The index of the largest channel tells the colour: [200, 30, 10] gives 0, red, and [10,
		// 30, 200] gives 2, blue.
		expect([top!.indexOf(Math.max(...top!)), bottom!.indexOf(Math.max(...bottom!))]).toEqual([0, 2]);
	});

	test("the sun stands where its values say, and bumps turn with their mesh", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const [behind, left, right] = await page.call("findSun");
		expect(left![0] - left![1]).toBeGreaterThan(5);
		expect(right![1] - right![0]).toBeGreaterThan(5);
		expect(left![0]).toBeGreaterThan(behind![0] + 5);
		const [upright, turned] = await page.call("turnBumps");
		expect(upright! - turned!).toBeGreaterThan(20);
	});

	test("water mirrors the meshes of its list where they stand", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const { seen, expected, after, reread } = await page.call("mirrorBox");
		// Straight distance between both points: one off in each direction is 1.41 and passes, two
		// off in one direction fails.
		expect(Math.hypot(seen[0]! - expected[0]!, seen[1]! - expected[1]!)).toBeLessThan(1.5);
		expect(after).toBeNaN();
		expect(reread).toBe(true);
	});
});
