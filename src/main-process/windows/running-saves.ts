import { setTimeout } from "node:timers/promises";
import type { ShellWindow } from "desktop-shell/main";

/** Milliseconds. A page that hangs must not keep its window open for ever. */
const saveTimeout = 120_000;

/** Windows that are saving their project, with the functions to call at the end. */
const saving = new Map<ShellWindow, (() => void)[]>();

/** A page that was reloaded, has crashed or is closed will never report the end of its save. */
export function forgetSavesOfLostPages(window: ShellWindow): void {
	for (const event of ["loaded", "crashed", "closed"] as const) {
		window.on(event, () => noteSaving(window, false));
	}
}

export function noteSaving(window: ShellWindow, isSaving: boolean): void {
	if (isSaving) {
		saving.set(window, saving.get(window) ?? []);
		return;
	}
	const waiting = saving.get(window) ?? [];
	saving.delete(window);
	for (const resolve of waiting) {
		resolve();
	}
}

/** If the user closes a window right after "Save", nothing may be lost. */
export async function waitForSave(window: ShellWindow): Promise<void> {
	const waiting = saving.get(window);
	if (waiting) {
		const ended = new Promise<void>((resolve) => waiting.push(resolve));
		await Promise.race([ended, setTimeout(saveTimeout, undefined, { ref: false })]);
	}
}
