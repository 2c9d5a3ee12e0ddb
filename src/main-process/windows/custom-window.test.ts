import type { ShellWindow } from "desktop-shell/main";
import { expect, test, vi } from "vitest";
import { editorWindowAddresses } from "../../tools/editor-windows.ts";
import type { Application } from "../application.ts";
import { createCustomWindow } from "./custom-window.ts";

test("who double-clicks again before a window shows anything gets no second one", async () => {
	const listeners: (() => void)[] = [];
	const on = (event: string, listener: () => void) => event === "loaded" && listeners.push(listener);
	const createWindow = vi.fn(async () => ({ on, send() {}, onCloseRequest() {}, focus: vi.fn() }) as unknown as ShellWindow);
	const application = { shell: { createWindow, options: {} }, pages: "", shownProjects: new Map() } as unknown as Application;
	const open = (filePath: string) => createCustomWindow(application, editorWindowAddresses.gui, { filePath });
	const [first, second, other] = await Promise.all([open("menu.gui"), open("menu.gui"), open("map.gui")]);
	expect([second === first, other === first]).toEqual([true, false]);
	expect(first!.focus).toHaveBeenCalledOnce();
	for (const tell of listeners) {
		tell();
	}
	expect(await open("menu.gui")).not.toBe(first);
});
