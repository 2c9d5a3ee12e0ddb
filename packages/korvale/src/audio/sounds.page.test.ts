/*
 * Drives a page and checks the loudness measured there per channel, how smoothly the volume
 * changes, and when sound may begin. `open` has to come before the calls that use its engine and
 * meters, while `findClick` builds its own.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../tests/support/test-page.ts";

type Sounds = typeof import("./sounds.page.ts");

test("sounds come from where their node is, as the camera hears them", async () => {
	const page = await openTestPage<Sounds>("packages/korvale/src/audio/sounds.page.ts");
	await page.call("open");
	const heard = await page.call("tryPlace");
	const [left, right] = [0, 1] as const;
	expect(heard.atRight[right]!).toBeGreaterThan(heard.atRight[left]! * 2);
	expect(heard.turned[left]!).toBeGreaterThan(heard.turned[right]! * 2);
	expect(Math.max(...heard.beyond)).toBeLessThan(0.001);
	// Still 2000 units away, but "inverse" gets quieter without reaching zero.
	expect(Math.max(...heard.carried)).toBeGreaterThan(0.005);
	expect(Math.max(...heard.hidden)).toBe(0);
	// A loop that begins while its node is off isn't silenced by it.
	expect(Math.max(...heard.begunHidden)).toBeGreaterThan(0.005);
	expect(heard.everywhere[left]!).toBeCloseTo(heard.everywhere[right]!, 2);
	expect(heard.everywhere[left]!).toBeGreaterThan(0.2);
	expect(heard.quiet[left]!).toBeLessThan(heard.everywhere[left]! / 5);
	expect(Math.max(...heard.stopped)).toBeLessThan(0.001);
	expect(heard.duration).toBeCloseTo(1, 2);
	expect(heard.isShared).toBe(true);
	expect(heard.states).toEqual(await page.call("states"));
	expect(await page.call("tryRubbish")).toContain("is not a sound that can be played");
	await page.close();
});

test("sounds don't click when they get quieter or end", async () => {
	const page = await openTestPage<Sounds>("packages/korvale/src/audio/sounds.page.ts");
	const { leap, levels } = await page.call("findClick");
	await page.close();
	// The volume falls from 0.9 to 0.9 * 0.3 = 0.27, so an abrupt change would leap by 0.63.
	expect(leap).toBeLessThan(0.05);
	expect(levels).toEqual([0.9, 0.27, 0].map((level) => expect.closeTo(level, 2)));
});

test("music that began with the page is heard as soon as the user does something, but nothing that was over, or while the page is hidden", async () => {
	const page = await openTestPage<Sounds>("packages/korvale/src/audio/sounds.page.ts");
	try {
		await page.call("open");
		await page.call("playAtStart");
		expect(await page.call("isHeard")).toBe(false);
		// The step lasts one second, then its timer stops it (state 0) because the context is
		// still suspended. A key pressed earlier would make it audible.
		await expect.poll(() => page.call("readStep"), { timeout: 10_000 }).toBe(0);
		await page.page.keyboard.press("w");
		await expect.poll(() => page.call("isHeard")).toBe(true);
		await page.call("hide", true);
		await expect.poll(() => page.call("readState")).toBe("suspended");
		await page.call("hide", false);
		await expect.poll(() => page.call("readState")).toBe("running");
	} finally {
		await page.close();
	}
});
