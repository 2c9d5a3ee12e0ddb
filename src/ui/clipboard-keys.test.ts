/*
 * Checks which key combinations copy or paste in a terminal, by system and selection. Each row's
 * text is turned into a key event: "Ctrl+Shift+C" gives the code "KeyC" with ctrl and shift held.
 */
import { expect, test } from "vitest";
import { getClipboardUse } from "./clipboard-keys.ts";

test.each([
	["Ctrl+C", "win32", true, "copy"],
	["Ctrl+C", "win32", false, undefined],
	["Ctrl+C", "linux", true, undefined],
	["Ctrl+Shift+C", "linux", true, "copy"],
	["Ctrl+V", "win32", false, "paste"],
	["Ctrl+V", "linux", false, undefined],
	["Ctrl+Alt+V", "win32", false, undefined],
	["C", "win32", true, undefined],
])("%s in a terminal on %s (selected text: %s)", (keys, system, hasSelection, use) => {
	const has = (name: string) => keys.includes(name);
	const event = { code: `Key${keys.at(-1)}`, ctrlKey: has("Ctrl"), shiftKey: has("Shift"), altKey: has("Alt") };
	expect(getClipboardUse(event, system === "win32", hasSelection)).toBe(use);
});
