/*
 * Runs shadow map scenarios in a page and checks the numbers and switches they return. Each test
 * opens a page of its own, so nothing drawn in one affects another.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

const path = "packages/korvale/src/draw/shadows/drawnCasters.page.ts";

test("of a forest, a lamp's shadow maps draw only the trees around it", async () => {
	// The import serves only as a type, for the names and results of `call`; the module isn't
	// loaded into the test itself.
	const page = await openTestPage<typeof import("./drawnCasters.page.ts")>(path);
	const { drawn, difference } = await page.call("drawForest", 50);
	expect(drawn).toBeLessThan(30);
	expect(difference).toBe(0);
	await page.close();
});

test("other levels of detail have shadow maps drawn again four times a second at most, and movements within reach at once", async () => {
	const page = await openTestPage<typeof import("./drawnCasters.page.ts")>(path);
	// Each entry tells whether that step had the maps drawn again. The steps build on each other:
	// a camera's first turn costs a drawing, its return doesn't.
	expect(await page.call("changeLevels")).toEqual({
		"another level": true,
		"back at once": false,
		"nothing, a little later": true,
		"nothing, much later": false,
		"too far away": true,
		"the other camera": true,
		"the first camera": true,
		"the other camera again": false,
		"the first camera again": false,
		"a car out of reach": false,
		"one that comes": true,
		"one that leaves": true,
	});
	await page.close();
});

test("shadows that a game draws only once are fine enough for whoever comes near later", async () => {
	const page = await openTestPage<typeof import("./drawnCasters.page.ts")>(path);
	expect(await page.call("comeNear")).toBe(0);
	await page.close();
});
