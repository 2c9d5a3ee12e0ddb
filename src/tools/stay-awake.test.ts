/*
 * Runs `stayAwake` against a fake page and a fake wake lock, counting the locks held while the
 * page is hidden, shown again and the work ends.
 */
import { afterEach, expect, test, vi } from "vitest";
import { stayAwake } from "./stay-awake.ts";

afterEach(() => void vi.unstubAllGlobals());

test("the computer stays awake for as long as the work takes, also after its window was hidden", async () => {
	const page = Object.assign(new EventTarget(), { hidden: false });
	let held = 0;
	const request = vi.fn(async () => {
		held++;
		return { release: async () => void held-- };
	});
	vi.stubGlobal("document", page);
	vi.stubGlobal("navigator", { wakeLock: { request } });
	let finish = () => {};
	const end = stayAwake(new Promise<void>((resolve) => (finish = resolve)));
	// The first request runs before `stayAwake` first waits, so the lock counts at once.
	expect(held).toBe(1);
	for (const hidden of [true, false]) {
		if (hidden) {
			held--; // by the browser
		}
		page.hidden = hidden;
		page.dispatchEvent(new Event("visibilitychange"));
	}
	expect(held).toBe(1);
	finish();
	await end;
	// The listener is gone by now, so the calls stay at two.
	page.dispatchEvent(new Event("visibilitychange"));
	expect([held, request.mock.calls.length]).toEqual([0, 2]);
});
