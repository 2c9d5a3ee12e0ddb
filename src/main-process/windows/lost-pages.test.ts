/*
 * Checks with fake time what a page is told after each of three crashes.
 */
import type { ShellWindow } from "desktop-shell/main";
import { expect, onTestFinished, test, vi } from "vitest";
import { reviveLostPages, takePageFate } from "./lost-pages.ts";

test("a page that crashes whenever it has loaded its scene rests, though loading takes minutes", () => {
	vi.useFakeTimers();
	onTestFinished(() => void vi.useRealTimers());
	let crash = () => {};
	const window = { on: (_: string, listener: () => void) => (crash = listener), reload() {} } as unknown as ShellWindow;
	reviveLostPages(window);
	// The first crash has no predecessor. The second follows after 120,000 ms, less than the
	// 300,000 required. The third hits a resting page, which isn't reloaded even after an hour.
	const fates = [120_000, 120_000, 3_600_000].map((lifetime) => {
		vi.advanceTimersByTime(lifetime);
		crash();
		return takePageFate(window);
	});
	expect(fates).toEqual(["was revived", "rests", null]);
});
