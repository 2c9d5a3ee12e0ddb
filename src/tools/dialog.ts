import { type DialogOptions, dialogs } from "desktop-shell/page";
import { reasonOf } from "./reason.ts";

// The system's own dialogs. Each blocks the page until the user answers. When cancelled, they return an empty text or list.

export type { DialogOptions };

let answeredAt = 0;

/**
 * While a dialog is open, input waits for the page. A second click would open the same dialog again, and a key would change the scene.
 * Releases pass: otherwise keys and drags would go on.
 */
function dropInputBeside(event: Event) {
	if (event.timeStamp < answeredAt) {
		event.preventDefault();
		event.stopImmediatePropagation();
	}
}

for (const type of ["pointerdown", "mousedown", "click", "dblclick", "contextmenu", "keydown"]) {
	globalThis.window?.addEventListener(type, dropInputBeside, true);
}

/** If the system can't show a dialog, the user is told why. */
function ask<T>(open: () => T, cancelled: T): T {
	try {
		return open();
	} catch (error) {
		const message = reasonOf(error);
		void import("../ui/show-dialog.tsx").then(({ showAlert }) => showAlert("The system's dialog could not be opened", message));
		return cancelled;
	} finally {
		answeredAt = performance.now();
	}
}

export const openSingleFileDialog = (options?: DialogOptions): string => ask(() => dialogs.openFile(options), "");

export const openMultipleFilesDialog = (options?: Omit<DialogOptions, "defaultPath">): string[] =>
	ask(() => dialogs.openFiles(options), []);

export const openSingleFolderDialog = (title?: string): string => ask(() => dialogs.openFolder(title), "");

export const saveSingleFileDialog = (options?: DialogOptions): string => ask(() => dialogs.saveFile(options), "");
