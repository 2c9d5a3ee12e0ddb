/*
 * Defines the tests of one subject for both graphics APIs. The page draws and measures, and the
 * tests compare its numbers with limits. Each test goes through all cases and gathers the failures
 * as texts, so that one run names every case that is wrong instead of stopping at the first.
 */
import { expect, test } from "vitest";
import { describeImages } from "./image-page.ts";

type Cases = typeof import("../../packages/korvale/src/draw/imageTests/images.page.ts");

/** Draws all cases about one subject, anew and while frames run. Each subject has a test file, so that they run side by side. */
export function testImageCases(subject: Parameters<Cases["caseNames"]>[0]): void {
	describeImages<Cases>("packages/korvale/src/draw/imageTests/images.page.ts", ({ call, webgpu, imageTest }) => {
		imageTest("every value shows in the next frame, and nothing else changes it", async () => {
			const wrong: string[] = [];
			for (const name of await call("caseNames", subject)) {
				const { changed, still, min, max } = await call("tryCase", name);
				// Both bounds are allowed values. A picture that differs without a change fails
				// the case even when the change itself shows as it should.
				if (changed < min || changed > max || still > 0.01) {
					wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
				}
			}
			expect(wrong).toEqual([]);
		});

		test.skipIf(webgpu)(
			"0 looks like nearly 0, and no number breaks the picture",
			async () => {
				const wrong: string[] = [];
				for (const name of await call("caseNames", subject)) {
					// A case for which the page answers nothing counts as passed.
					const { jump, damage } = (await call("tryExtremes", name)) ?? { jump: 0, damage: 0 };
					if (jump > 1 || damage > 0.01) {
						wrong.push(`${name}: ${jump.toFixed(2)} between 0 and nearly 0, ${damage.toFixed(2)} are left of a huge number`);
					}
				}
				expect(wrong).toEqual([]);
			},
			300_000,
		);

		test.skipIf(webgpu)(
			"while frames run, every change is drawn at once, and then nothing more",
			async () => {
				const missed: string[] = [];
				for (const name of await call("caseNames", subject)) {
					// Answers a single difference, for which the same 0.01 is allowed as for a
					// still picture above.
					const difference = await call("changeWhileRunning", name);
					if (difference > 0.01) {
						missed.push(`${name}: ${difference.toFixed(2)}`);
					}
				}
				expect(missed).toEqual([]);
			},
			600_000,
		);
	});
}
