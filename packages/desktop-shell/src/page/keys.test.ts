import { afterEach, expect, test } from "vitest";
import { isBrowserKey } from "./keys.ts";
import { application } from "./system.ts";

afterEach(() => {
	application.platform = "linux";
});

const hold = { Ctrl: "ctrlKey", Command: "metaKey", Alt: "altKey" } as const;

test.each([
	["Alt", "e", true, false],
	["Alt", "ArrowLeft", true, false],
	["Ctrl", "e", true, false],
	["Ctrl", "k", true, false],
	["Command", "h", true, false],
	["Command", "p", true, true],
] as const)("%s+%s is kept from the browser elsewhere: %s, on macOS: %s", (held, key, elsewhere, onMac) => {
	const event = { key, code: "", [hold[held]]: true } as unknown as KeyboardEvent; // the members that tell
	expect(isBrowserKey(event)).toBe(elsewhere);
	application.platform = "darwin";
	expect(isBrowserKey(event)).toBe(onMac);
});
