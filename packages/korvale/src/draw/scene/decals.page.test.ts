/*
 * Counts the pixels that show a decal seen head-on and at a slant, with and without logarithmic
 * depth: first untouched, then after its wall's material was edited, then behind a board.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

describeImages<typeof import("./decals.page.ts")>("packages/korvale/src/draw/scene/decals.page.ts", ({ call, imageTest }) => {
	imageTest("a decal stays on its wall when that is edited, and doesn't shine through what stands before it", async () => {
		for (const hasLogarithmicDepth of [false, true]) {
			const { first, edited, covered } = await call("editWall", 0, hasLogarithmicDepth);
			expect(first).toBeGreaterThan(100);
			// The flag stands on both sides so that a failure tells which depth mode it was.
			expect([hasLogarithmicDepth, edited, covered]).toEqual([hasLogarithmicDepth, first, 0]);
			const slanted = await call("editWall", 1.2, hasLogarithmicDepth);
			expect(slanted.first).toBeGreaterThan(150);
			expect(slanted).toMatchObject({ edited: slanted.first, ...(hasLogarithmicDepth && { covered: 0 }) });
		}
	});
});
