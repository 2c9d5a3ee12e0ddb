/*
 * Tries a kind that the panels don't know in a real page, with the mouse and the keyboard. One
 * beacon starts in view and the other out of it, so the second has no icon until the camera has
 * turned.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../tests/support/test-page.ts";

test("the viewport shows the icon of a new kind, selects by it, and turns to it with a key", async () => {
	const { call, page, close } = await openTestPage<typeof import("./new-kind.page.tsx")>("src/kinds/new-kind.page.tsx");
	await expect.poll(() => call("isReady"), { timeout: 30_000 }).toBe(true);
	await call("addBeacon", "Near", 100, 0, 0);
	await call("addBeacon", "Behind", 300, 250, -900);

	const icon = page.getByRole("button", { name: "Near", exact: true });
	await icon.filter({ hasText: "🔥" }).click();
	expect(await call("selected")).toEqual(["Near"]);
	expect(await page.getByRole("button", { name: "Behind", exact: true }).count()).toBe(0);

	await page.getByRole("treeitem", { name: "Behind" }).click();
	// Selecting in the tree leaves the camera alone: its target is still over 100 units away.
	expect(await call("missesBy", 300, 250, -900)).toBeGreaterThan(100);
	await page.keyboard.press("Control+F");
	await expect.poll(() => call("missesBy", 300, 250, -900), { timeout: 10_000 }).toBeLessThan(1);
	await page.getByRole("button", { name: "Behind", exact: true }).waitFor();
	await close();
});
