import { setTimeout } from "node:timers/promises";
import type { Window } from "../windows/window.ts";
import type { Child } from "./child.ts";
import { XDisplay } from "./x-display.ts";

/**
 * A dialog is the window of a program of its own. One click into the window that waits for its answer would cover it, and
 * the application would seem to hang. Window managers keep it above once they are told whose it is.
 */
export async function keepAbove(dialog: Child, window: Window): Promise<void> {
	if (process.platform !== "linux" || !process.env.DISPLAY) {
		return;
	}
	let display: XDisplay | undefined;
	try {
		display = await XDisplay.open();
		const { root } = display;
		// The browser names its windows after the first URL.
		const owner = `__~shell_window_${window.id}\0`;
		for (let patience = 100; patience > 0 && !dialog.hasEnded; patience--) {
			const found: { owner?: number; dialog?: number } = {};
			for (const id of await display.readNumbers(root, "_NET_CLIENT_LIST")) {
				if ((await display.read(id, "WM_CLASS")).includes(owner)) {
					found.owner = id;
				} else if ((await display.readNumbers(id, "_NET_WM_PID"))[0] === dialog.id) {
					found.dialog = id;
				}
			}
			if (found.owner && found.dialog) {
				await display.writeWindow(found.dialog, "WM_TRANSIENT_FOR", found.owner);
				return;
			}
			await setTimeout(50);
		}
	} catch {
		// It works without, only less well.
	} finally {
		display?.close();
	}
}
