/*
 * Compares the stage, read as two letters per cell with the top row first, after each step of the
 * page's `showTiles`.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../tests/support/image-page.ts";

// In the second picture "WR" is one cell: frame 3 on layer 7 is empty on its right half, so the
// red of layer 0 shows there.
describeImages<typeof import("./spriteMap.page.ts")>("packages/korvale/src/sprites/spriteMap.page.ts", ({ call, imageTest }) => {
	imageTest("a sprite map shows its tiles in their cells and layers, and every change of them", async () => {
		expect(await call("showTiles")).toEqual([
			["......GG", "RR......"],
			["......GG", "WR......"],
			["..BB....", "W......."],
			["........", "Y......."],
			["........", "........"],
		]);
	});
});
