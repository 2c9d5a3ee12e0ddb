/*
 * Calls the functions of the page with the small scenes and judges the numbers that they return.
 * Cases that fail are gathered in a list before it is compared with an empty one, so a single run
 * names them all with their differences.
 */
import { expect, test } from "vitest";
import { describePictures } from "../../../../tests/support/picture-page.ts";

type Pictures = typeof import("./pictures.page.ts");

describePictures<Pictures>("packages/korvale/src/draw/pictures.page.ts", ({ call, webgpu, picture }) => {
	picture("every value shows in the next picture, and nothing else changes it", async () => {
		const wrong: string[] = [];
		for (const name of await call("caseNames")) {
			const { changed, still, least, most } = await call("tryCase", name);
			// `still` compares two pictures with no change between them. Above 0.01 the scene
			// isn't steady by itself, and `changed` would say nothing about the value.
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
			for (const name of await call("caseNames")) {
				const difference = await call("changeWhileRunning", name);
				if (difference > 0.01) {
					missed.push(`${name}: ${difference.toFixed(2)}`);
				}
			}
			expect(missed).toEqual([]);
		},
		600_000,
	);

	picture("a new light comes on everywhere at once, although surfaces get their shaders one after the other", async () => {
		expect(await call("addLampWhileRunning")).toEqual({ steps: 1, isComplete: true });
	});

	picture("fog that is switched off goes, and never thickens before", async () => {
		const { first, worst } = await call("clearFogWhileRunning");
		// The first picture must show fog, or the comparison below would hold without any fog at
		// all.
		expect(first).toBeGreaterThan(0.1);
		expect(worst).toBe(first);
	});

	test.skipIf(webgpu)("the picture comes back after the graphics card was reset", async () => {
		expect(await call("resetCard")).toEqual([
			[255, 0, 0],
			[255, 0, 0],
		]);
	});
});
