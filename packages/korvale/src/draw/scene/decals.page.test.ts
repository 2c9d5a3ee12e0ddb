import { expect } from "vitest";
import { describePictures } from "../../../../../tests/support/picture-page.ts";

describePictures<typeof import("./decals.page.ts")>("packages/korvale/src/draw/scene/decals.page.ts", ({ call, picture }) => {
	picture("a decal stays on its wall when that is edited, and doesn't shine through what stands before it", async () => {
		for (const hasEvenDepth of [false, true]) {
			const { first, edited, covered } = await call("editWall", 0, hasEvenDepth);
			expect(first).toBeGreaterThan(100);
			expect([hasEvenDepth, edited, covered]).toEqual([hasEvenDepth, first, 0]);
			const slanted = await call("editWall", 1.2, hasEvenDepth);
			expect(slanted.first).toBeGreaterThan(150);
			expect(slanted).toMatchObject({ edited: slanted.first, ...(hasEvenDepth && { covered: 0 }) });
		}
	});
});
