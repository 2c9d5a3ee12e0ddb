/*
 * Drives createCustomWindow with hand-made shells and windows that have only the members it
 * touches. The first test covers equal requests made while a window is still coming, the second
 * the path from a silent page to the warning and its two answers.
 */
import type { ShellWindow } from "desktop-shell/main";
import { expect, test, vi } from "vitest";
import { editorWindowAddresses } from "../../tools/editor-windows.ts";
import type { Application } from "../application.ts";
import { noteKeepingWork } from "./close-question.ts";
import { createCustomWindow } from "./custom-window.ts";

// The wait for a silent page thus yields "silent" at once instead of after ten seconds.
vi.mock("node:timers/promises", () => ({ setTimeout: async (_: number, value: unknown) => value })); // nobody waits

test("who double-clicks again before a window shows anything gets no second one", async () => {
	const listeners: (() => void)[] = [];
	// Keeps the "loaded" listeners of all windows, among them the one that forgets the window's
	// purpose.
	const on = (event: string, listener: () => void) => event === "loaded" && listeners.push(listener);
	const createWindow = vi.fn(async () => ({ on, send() {}, onCloseRequest() {}, focus: vi.fn() }) as unknown as ShellWindow);
	const application = { shell: { createWindow, options: {} }, pages: "", shownProjects: new Map() } as unknown as Application;
	const open = (filePath: string) => createCustomWindow(application, editorWindowAddresses.gui, { filePath });
	// All three calls start before any window exists. The second finds the promise of the first
	// under the same key, while "map.gui" makes another key.
	const [first, second, other] = await Promise.all([open("menu.gui"), open("menu.gui"), open("map.gui")]);
	expect([second === first, other === first]).toEqual([true, false]);
	expect(first!.focus).toHaveBeenCalledOnce();
	for (const tell of listeners) {
		tell();
	}
	// Once loaded, a window is no longer coming, so the same request creates a new one.
	expect(await open("menu.gui")).not.toBe(first);
});

test("a window that hangs closes by its button once its user has given up what isn't saved", async () => {
	let requestClose = async () => true;
	const window = {
		on() {},
		// Never resolves: neither a crash nor a reload answers the question in place of the page.
		once: () => new Promise(() => {}),
		send() {},
		focus() {},
		onCloseRequest: (ask: typeof requestClose) => void (requestClose = ask),
	} as unknown as ShellWindow;
	// The user first chooses "Wait" (1), then "Close It" (0).
	const showMessageBox = vi.fn().mockResolvedValueOnce(1).mockResolvedValueOnce(0);
	const shell = { createWindow: async () => window, showMessageBox, options: {} };
	const application = { shell, pages: "", shownProjects: new Map() } as unknown as Application;
	await createCustomWindow(application, editorWindowAddresses.gui, {});
	// Without this, the window would close unasked, and the first result would be true.
	noteKeepingWork(window, true);
	expect([await requestClose(), await requestClose()]).toEqual([false, true]);
});
