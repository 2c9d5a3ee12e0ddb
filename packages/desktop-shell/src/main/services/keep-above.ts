import { setTimeout } from "node:timers/promises";
import type { Window } from "../windows/window.ts";
import type { Child } from "./child.ts";
import { atoms, XDisplay } from "./x-display.ts";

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
		const [clientList, processId] = [await display.atom("_NET_CLIENT_LIST"), await display.atom("_NET_WM_PID")];
		// The browser names its windows after the first address.
		const owner = `__~shell_window_${window.id}\0`;
		for (let patience = 100; patience > 0 && !dialog.hasEnded; patience--) {
			const found: { owner?: number; dialog?: number } = {};
			for (const id of readNumbers(await display.read(root, clientList))) {
				if ((await display.read(id, atoms.class)).includes(owner)) {
					found.owner = id;
				} else if (readNumbers(await display.read(id, processId))[0] === dialog.id) {
					found.dialog = id;
				}
			}
			if (found.owner && found.dialog) {
				await display.writeWindow(found.dialog, atoms.transientFor, found.owner);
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

const readNumbers = (bytes: Buffer) => Array.from({ length: bytes.length / 4 }, (_, index) => bytes.readUInt32LE(index * 4));
