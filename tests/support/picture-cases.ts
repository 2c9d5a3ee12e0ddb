/*
 * Declares the picture tests of one subject, whose cases are listed and drawn by a page module
 * through `call`. One test compares pictures after a change and without one, the other watches
 * changes while frames run. Both collect the names of failing cases first, so that one run tells
 * all of them.
 */
import { expect, test } from "vitest";
import { describePictures } from "./picture-page.ts";

type Pictures = typeof import("../../packages/korvale/src/draw/imageTests/pictures.page.ts");

/** Draws all cases about one subject, anew and while frames run. Each subject has a test file, so that they run side by side. */
export function testPictureCases(subject: Parameters<Pictures["caseNames"]>[0]): void {
	describePictures<Pictures>("packages/korvale/src/draw/imageTests/pictures.page.ts", ({ call, webgpu, picture }) => {
		picture("every value shows in the next picture, and nothing else changes it", async () => {
			const wrong: string[] = [];
			for (const name of await call("caseNames", subject)) {
				const { changed, still, least, most } = await call("tryCase", name);
				// Each case brings its own range for the change; without a change, 0.01 is the
				// limit for all.
				if (changed < least || changed > most || still > 0.01) {
					wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
				}
			}
			expect(wrong).toEqual([]);
		});

		test.skipIf(webgpu)(
			"while frames run, every change brings a picture at once, and then no more",
			async () => {
				const missed: string[] = [];
				for (const name of await call("caseNames", subject)) {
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
