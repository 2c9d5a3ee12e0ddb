/*
 * Draws small shadow scenes on a test page and holds their pixel values, from 0 to 255, to limits
 * that dots, light leaks or self-shadowing would exceed.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("the soft shadow of something small has no dots", async () => {
	const page = await openTestPage<typeof import("./softEdges.page.ts")>("packages/korvale/src/draw/shadows/softEdges.page.ts");
	const { darkest, roughest } = await page.call("drawSphereShadow");
	// Makes sure that there is a shadow at all: on an evenly lit floor, no pixel stands out, and
	// the next check would pass without one.
	expect(darkest).toBeLessThan(100);
	expect(roughest).toBeLessThan(30);
	await page.close();
});

test("no light falls through where two cascades meet", async () => {
	const page = await openTestPage<typeof import("./softEdges.page.ts")>("packages/korvale/src/draw/shadows/softEdges.page.ts");
	expect(await page.call("drawShadowInCascades")).toBeLessThan(10);
	await page.close();
});

test.each([
	["spot", 600],
	["point", 600],
	["point", 200_000],
] as const)("a floor doesn't shadow itself right under a %s light (%i wide)", async (kind, side) => {
	const page = await openTestPage<typeof import("./softEdges.page.ts")>("packages/korvale/src/draw/shadows/softEdges.page.ts");
	expect(await page.call("drawFloorUnder", kind, side)).toBeLessThan(3);
	await page.close();
});
