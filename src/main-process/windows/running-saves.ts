import { setTimeout } from "node:timers/promises";
import type { ShellWindow } from "desktop-shell/main";

/** A page that hangs must not keep its window open for ever. */
const saveTimeout = 120_000;

/** Windows that are writing their project, with those who wait for the end. */
const saving = new Map<ShellWindow, (() => void)[]>();

/** A page that was loaded anew, has crashed or is gone saves nothing any more, and will never say so. */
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

/** Closing right after "Save" must not cost the user what he has just saved. */
export async function waitForSave(window: ShellWindow): Promise<void> {
	const waiting = saving.get(window);
	if (waiting) {
		const ended = new Promise<void>((resolve) => waiting.push(resolve));
		await Promise.race([ended, setTimeout(saveTimeout, undefined, { ref: false })]);
	}
}
