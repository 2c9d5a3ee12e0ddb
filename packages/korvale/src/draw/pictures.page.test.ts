import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

type Pictures = typeof import("./pictures.page.ts");

describe.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name", ({ webgpu }) => {
	let page: TestPage<Pictures>;
	let isOffered = false;
	beforeAll(async () => {
		page = await openTestPage<Pictures>("packages/korvale/src/draw/pictures.page.ts");
		isOffered = await page.call("open", webgpu);
	});
	afterAll(() => page.close());

	test("every value shows in the next picture, and nothing else changes it", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const wrong: string[] = [];
		for (const name of await page.call("caseNames")) {
			const { changed, still, least, most } = await page.call("tryCase", name);
			if (changed < least || changed > most || still > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
			}
		}
		expect(wrong).toEqual([]);
	}, 240_000);

	test.skipIf(webgpu)(
		"while frames run, every change brings a picture at once, and then no more",
		async () => {
			const missed: string[] = [];
			for (const name of await page.call("caseNames")) {
				const difference = await page.call("changeWhileRunning", name);
				if (difference > 0.01) {
					missed.push(`${name}: ${difference.toFixed(2)}`);
				}
			}
			expect(missed).toEqual([]);
		},
		600_000,
	);

	test("a new light comes on everywhere at once, although surfaces get their shaders one after the other", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("addLampWhileRunning")).toEqual({ steps: 1, isComplete: true });
	});

	test.skipIf(webgpu)("the picture comes back after the graphics card was reset", async () => {
		expect(await page.call("resetCard")).toEqual([
			[255, 0, 0],
			[255, 0, 0],
		]);
	});
});
