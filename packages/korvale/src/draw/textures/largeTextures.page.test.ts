import { expect } from "vitest";
import { describePictures } from "../../../../../tests/support/picture-page.ts";

type Pictures = typeof import("./largeTextures.page.ts");

describePictures<Pictures>("packages/korvale/src/draw/textures/largeTextures.page.ts", ({ call, picture }) => {
	picture("a picture larger than the graphics card takes is shown smaller, not black", async () => {
		expect(await call("wear", 0.5)).toEqual([0, 255, 0]);
		expect(await call("wear", 1.5)).toEqual([0, 255, 0]);
	});
});
