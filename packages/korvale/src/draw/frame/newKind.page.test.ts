/*
 * Has the page add its own object and render step, then checks the middle pixel's color and how
 * many frames were drawn.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("a new kind of object and a new render step need one line each", async () => {
	const page = await openTestPage<typeof import("./newKind.page.ts")>("packages/korvale/src/draw/frame/newKind.page.ts");
	expect(await page.call("drawSign")).toEqual({
		there: [0, 255, 0],
		swapped: [255, 0, 0],
		away: [0, 0, 0],
		atRest: 0,
		afterMove: 1,
	});
	await page.close();
});
