import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("colour fringes are as wide in 4K as in Full HD", async () => {
	const page = await openTestPage<typeof import("./largeFrames.page.ts")>("packages/korvale/src/draw/effects/largeFrames.page.ts");
	const { difference, change } = await page.call("compareFringes");
	expect(change).toBeGreaterThan(2);
	expect(difference).toBeLessThan(change / 4);
	await page.close();
}, 600_000);
