import { expect } from "vitest";
import { describePictures } from "../../../../tests/support/picture-page.ts";

describePictures<typeof import("./spriteMap.page.ts")>("packages/korvale/src/sprites/spriteMap.page.ts", ({ call, picture }) => {
	picture("a sprite map shows its tiles in their cells and layers, and every change of them", async () => {
		expect(await call("showTiles")).toEqual([
			["......GG", "RR......"],
			["......GG", "WR......"],
			["..BB....", "W......."],
			["........", "Y......."],
			["........", "........"],
		]);
	});
});
