/*
 * Runs `limitMessages` on a page made of mocks, under a clock that moves only when a test advances
 * it.
 */
import type { PageWindow } from "desktop-shell/page";
import { beforeEach, expect, test, vi } from "vitest";
import { limitMessages } from "./messages.ts";

const shown = { alert: vi.fn(), confirm: vi.fn(() => false), prompt: vi.fn(() => "7") };
const close = vi.fn();
let page: PageWindow;

beforeEach(() => {
	vi.clearAllMocks();
	vi.useFakeTimers({ toFake: ["performance"] });
	page = { ...shown, close } as unknown as PageWindow; // all that is used
	limitMessages({ page });
});

test("a game that asks without an end can be stopped", () => {
	shown.confirm.mockReturnValueOnce(false).mockReturnValueOnce(true);
	const play = () => {
		// The mock answers with a string, so only the error ends this.
		while (page.prompt("Guess") !== (7 as unknown)) {}
	};
	expect(play).toThrow("stopped");
	// Prompts 1 to 10 pass, call 11 asks, gets false and counts anew; call 21 asks, gets true and
	// shows nothing.
	expect([shown.prompt.mock.calls.length, shown.confirm.mock.calls.length, close.mock.calls.length]).toEqual([20, 2, 1]);
	expect(() => page.alert("Again")).toThrow("stopped");
});

test("who reads each message isn't asked", () => {
	shown.alert.mockImplementation(() => void vi.advanceTimersByTime(500));
	for (let message = 0; message < 30; message++) {
		page.alert("You have found a key.");
		// Exactly 1000 after the answer is no longer soon, so the count falls back to 1.
		vi.advanceTimersByTime(1000);
	}
	expect(shown.confirm).not.toHaveBeenCalled();
});
