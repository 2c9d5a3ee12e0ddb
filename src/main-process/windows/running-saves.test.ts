/*
 * Checks that closing waits for a running save, but not for one whose page is gone.
 */
import type { ShellWindow } from "desktop-shell/main";
import { expect, test } from "vitest";
import { forgetSavesOfLostPages, noteSaving, waitForSave } from "./running-saves.ts";

function createWindow() {
	// One listener for each event is enough, as forgetSavesOfLostPages adds just one to each.
	const listeners: Record<string, () => void> = {};
	const on = (event: string, listener: () => void) => {
		listeners[event] = listener;
	};
	const window = { on } as unknown as ShellWindow;
	forgetSavesOfLostPages(window);
	return { window, tell: (event: string) => listeners[event]?.() };
}

test("closing waits for the end of a save", async () => {
	const { window } = createWindow();
	noteSaving(window, true);
	let isOver = false;
	const wait = waitForSave(window).then(() => {
		isOver = true;
	});
	// Gives promises that are already settled time to run their callbacks, so a wait that ended
	// too early would show.
	await new Promise(setImmediate);
	expect(isOver).toBe(false);
	noteSaving(window, false);
	await wait;
});

// The limit of 1000 ms is far below the save timeout, so running into that timeout fails the test.
test.each(["loaded", "crashed", "closed"])(
	"a save that ended unsaid because its page was %s holds up no closing",
	async (event) => {
		const { window, tell } = createWindow();
		noteSaving(window, true);
		tell(event);
		await waitForSave(window);
	},
	1000,
);
