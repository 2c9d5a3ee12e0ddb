/*
 * Runs the image checks that need more than a before and after: changes during running frames,
 * lists of values, and a GPU reset. The page module is imported only as a type; its functions are
 * called by name.
 */
import { expect, test } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Page = typeof import("./images.page.ts");

describeImages<Page>("packages/korvale/src/draw/imageTests/images.page.ts", ({ call, webgpu, imageTest }) => {
	imageTest("a new light comes on everywhere at once, although surfaces get their shaders one after the other", async () => {
		expect(await call("addLightWhileRunning")).toEqual({ steps: 1, isComplete: true });
	});

	imageTest("fog that is switched off goes, and never thickens before", async () => {
		// `first` proves that the fog was visible at all; without it, equal distances of 0 would
		// pass.
		const { first, worst } = await call("clearFogWhileRunning");
		expect(first).toBeGreaterThan(0.1);
		expect(worst).toBe(first);
	});

	test.skipIf(webgpu)("values of a list that mean different things look different", async () => {
		expect(await call("findAlike")).toEqual([]);
	});

	test.skipIf(webgpu)("the image comes back after the GPU was reset", async () => {
		expect(await call("readAfterReset")).toEqual([
			[255, 0, 0],
			[255, 0, 0],
		]);
	});
});
