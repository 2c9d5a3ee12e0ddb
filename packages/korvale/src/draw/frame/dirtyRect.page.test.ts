/*
 * Calls `change` once in a test page and checks both numbers it gives: how far an image is off,
 * for every change, and the share drawn, for those whose cost is certain.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("with software rendering, a move or a new color redraws only its part of the frame, which is as one drawn anew", async () => {
	const page = await openTestPage<typeof import("./dirtyRect.page.ts")>("packages/korvale/src/draw/frame/dirtyRect.page.ts");
	const results = await page.call("change");
	for (const [name, { difference }] of Object.entries(results)) {
		expect(difference, name).toBeLessThan(0.05);
	}
	for (const name of [
		"a box moves a little",
		"a box goes to the other end",
		"a marker follows a box",
		"a color changes while a box moves",
		"a box moves again",
		"the selected box moves on",
	]) {
		expect(results[name]!.drawn, name).toBeLessThan(0.5);
	}
	// A moved camera shifts the whole picture, so nearly all boxes must be drawn again.
	expect(results["the camera moves with a box"]!.drawn).toBeGreaterThan(0.9);
	await page.close();
});
