/*
 * Has a page draw one scene plain, with effects and as a loaded game, and checks that effects show
 * before trusting the match.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../tests/support/test-page.ts";

test("a game draws a camera's effects as it was set", async () => {
	const page = await openTestPage<typeof import("./games.page.ts")>("packages/korvale-editor-tools/src/effects/games.page.ts");
	const { plain, game, isShared } = await page.call("compareWithGame");
	expect(plain).toBeGreaterThan(10);
	expect(game).toBeLessThan(0.05);
	expect(isShared).toBe(true);
	await page.close();
});
