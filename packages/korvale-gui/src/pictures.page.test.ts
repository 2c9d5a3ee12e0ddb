/*
 * Drives a page that draws the pictures, once for each of two graphics backends, and judges the
 * results it sends back. `beforeAll` opens one page per backend and keeps its answer on whether
 * the backend works here. Each test skips itself if it doesn't, so a machine without one backend
 * still passes.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";

/**
 * Only the type is taken: it checks the names and results of `page.call` without running the
 * page's module here.
 */
type Pictures = typeof import("./pictures.page.ts");

describe.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name", ({ webgpu }) => {
	let page: TestPage<Pictures>;
	let isOffered = false;
	beforeAll(async () => {
		page = await openTestPage<Pictures>("packages/korvale-gui/src/pictures.page.ts");
		isOffered = await page.call("open", webgpu);
	});
	afterAll(() => page.close());

	test("every value of a control shows in the next picture", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const wrong: string[] = [];
		for (const name of await page.call("caseNames")) {
			const { changed, still } = await page.call("tryCase", name);
			// A case passes if the change shows (0.3 or more) and the picture otherwise holds
			// still (0.01 or less). Failures are collected, so one run names them all.
			if (changed < 0.3 || still > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
			}
		}
		expect(wrong).toEqual([]);
	}, 240_000);

	test("a layer covers the scene, or lies behind it", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const [red, green] = [
			[255, 0, 0],
			[0, 255, 0],
		];
		const { over, behind, hidden } = await page.call("tryLayer");
		expect(over).toEqual([red, red]);
		expect(behind).toEqual([green, red]);
		expect(hidden[0]).toEqual(green);
		expect(hidden[1]).not.toEqual(red);
	});

	test("a file gives the same interface again, and its buttons tell their clicks", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const { difference, clicked, refused, controls, left } = await page.call("tryFile");
		expect(difference).toBeLessThan(0.01);
		expect(clicked).toEqual(["button"]);
		expect(refused).toContain('there is no control "Nothing"');
		expect(controls).toBe(6);
		expect(left).toBe(0);
	});
});
