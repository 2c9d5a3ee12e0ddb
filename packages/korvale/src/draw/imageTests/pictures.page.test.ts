/*
 * Calls functions of a page module by name and checks the plain values they return. `Pictures` is
 * only a type, so it describes that module without importing it at run time.
 */
import { expect, test } from "vitest";
import { describePictures } from "../../../../../tests/support/picture-page.ts";

type Pictures = typeof import("./pictures.page.ts");

describePictures<Pictures>("packages/korvale/src/draw/imageTests/pictures.page.ts", ({ call, webgpu, picture }) => {
	picture("a new light comes on everywhere at once, although surfaces get their shaders one after the other", async () => {
		expect(await call("addLampWhileRunning")).toEqual({ steps: 1, isComplete: true });
	});

	picture("fog that is switched off goes, and never thickens before", async () => {
		const { first, worst } = await call("clearFogWhileRunning");
		// Without fog at the start, the next check would prove nothing.
		expect(first).toBeGreaterThan(0.1);
		expect(worst).toBe(first);
	});

	test.skipIf(webgpu)("the picture comes back after the graphics card was reset", async () => {
		expect(await call("resetCard")).toEqual([
			[255, 0, 0],
			[255, 0, 0],
		]);
	});
});
