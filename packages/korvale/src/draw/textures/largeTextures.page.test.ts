/*
 * Expects pure green at the middle of the drawn surface, both for a texture within the GPU's size
 * limit and for one beyond it.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Page = typeof import("./largeTextures.page.ts");

describeImages<Page>("packages/korvale/src/draw/textures/largeTextures.page.ts", ({ call, imageTest }) => {
	imageTest("a texture larger than the GPU takes is shown smaller, not black", async () => {
		expect(await call("readSurface", 0.5)).toEqual([0, 255, 0]);
		expect(await call("readSurface", 1.5)).toEqual([0, 255, 0]);
	});
});
