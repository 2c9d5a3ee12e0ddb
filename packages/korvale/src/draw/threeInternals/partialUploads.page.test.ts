/*
 * Boxes moved after a crowd was drawn must give the same image as a crowd built with them already
 * moved.
 */
import { expect, test } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Page = typeof import("./partialUploads.page.ts");

describeImages<Page>("packages/korvale/src/draw/threeInternals/partialUploads.page.ts", ({ call, webgpu, imageTest }) => {
	imageTest("of a large crowd, those that move are drawn at their new positions, and all others stay", async () => {
		for (const moved of [[0], [599], [300, 310], [255, 256], [3, 590]]) {
			const { change, fault } = await call("moveSome", moved);
			// Without this, two blank images would also match with a fault of 0.
			expect(change, `${moved} moved`).toBeGreaterThan(0.05);
			expect(fault, `${moved} moved`).toBe(0);
		}
	});

	imageTest("one that moves alone is seen where it is, also when others move after it, and leaves other scenes alone", async () => {
		for (const steps of [
			[[7], [7], [7]],
			[[7], [590], [7, 590], [590]],
		]) {
			// Moves add up, so `[7]` three times lifts box 7 by 1.5; three steps give four zeros,
			// the last for the other crowd.
			expect(await call("moveInSteps", steps), `${steps} moved`).toEqual([...steps, "other scene"].map(() => 0));
		}
	});

	// The errors are read from a `webgl2` context.
	test.skipIf(webgpu)("a scene in which one mesh moves ends without errors of the GPU", async () => {
		expect(await call("endWhileMoving")).toBe(0);
	});
});
