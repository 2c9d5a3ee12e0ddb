import { expect, test } from "vitest";
import { describePictures } from "../../../../../tests/support/picture-page.ts";

type Pictures = typeof import("./partialUploads.page.ts");

describePictures<Pictures>("packages/korvale/src/draw/threeInternals/partialUploads.page.ts", ({ call, webgpu, picture }) => {
	picture("of a large crowd, those that move are drawn at their new places, and all others stay", async () => {
		for (const moved of [[0], [599], [300, 310], [255, 256], [3, 590]]) {
			const { change, fault } = await call("moveSome", moved);
			expect(change, `${moved} moved`).toBeGreaterThan(0.05);
			expect(fault, `${moved} moved`).toBe(0);
		}
	});

	picture("one that moves alone is seen where it is, also when others move after it, and leaves other scenes alone", async () => {
		for (const turns of [
			[[7], [7], [7]],
			[[7], [590], [7, 590], [590]],
		]) {
			expect(await call("moveInTurns", turns), `${turns} moved`).toEqual([...turns, "other scene"].map(() => 0));
		}
	});

	test.skipIf(webgpu)("a scene in which one thing moves ends without complaints of the graphics card", async () => {
		expect(await call("endWhileMoving")).toBe(0);
	});
});
