/*
 * Asks `isBrowserKey` about each row twice, before and after the platform becomes macOS.
 */
import { afterEach, expect, test } from "vitest";
import { isBrowserKey } from "./keys.ts";
import { application } from "./system.ts";

// The platform is shared by all rows. Without this, the next row's first expectation would already
// count as macOS.
afterEach(() => {
	application.platform = "linux";
});

const hold = { Ctrl: ["ctrlKey"], Command: ["metaKey"], Alt: ["altKey"], "Ctrl+Command": ["ctrlKey", "metaKey"] } as const;

test.each([
	["Alt", "e", true, false],
	["Alt", "ArrowLeft", true, false],
	["Ctrl", "e", true, false],
	["Ctrl", "k", true, false],
	["Command", "h", true, false],
	["Command", "p", true, true],
	["Ctrl+Command", "f", true, false],
] as const)("%s+%s is kept from the browser elsewhere: %s, on macOS: %s", (held, key, elsewhere, onMac) => {
	// With an empty `code`, `nameOfKey` uses `key` in upper case: "e" becomes "E".
	const event = { key, code: "", ...Object.fromEntries(hold[held].map((name) => [name, true])) } as unknown as KeyboardEvent; // the members that tell
	expect(isBrowserKey(event)).toBe(elsewhere);
	application.platform = "darwin";
	expect(isBrowserKey(event)).toBe(onMac);
});
