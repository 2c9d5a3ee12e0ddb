/*
 * Draws each listed effect in both frame sizes on a test page, and gathers the failures so that
 * one run names them all.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("effects are as wide in 4K as in Full HD", async () => {
	const page = await openTestPage<typeof import("./largeFrames.page.ts")>("packages/korvale/src/draw/effects/largeFrames.page.ts");
	const wrong: string[] = [];
	for (const name of await page.call("effectNames")) {
		const { difference, change } = await page.call("compare", name);
		// An effect that changes almost nothing would match trivially, so it fails too. A change
		// of 10 allows a difference of 4.5.
		if (change < 1 || difference > change * 0.45) {
			wrong.push(`${name}: ${difference.toFixed(2)} beside a change of ${change.toFixed(2)}`);
		}
	}
	expect(wrong).toEqual([]);
	await page.close();
}, 600_000);
