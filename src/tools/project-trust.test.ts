/*
 * Feeds storage events to `isNewlyTrusted` as another window would cause them.
 */
import { expect, test, vi } from "vitest";
import { isNewlyTrusted } from "./project-trust.ts";

// Turns "/link/harbour" into "/projects/harbour", the form in which the lists hold it.
vi.mock("desktop-shell/page", () => ({ files: { realPath: async (path: string) => path.replace("/link", "/projects") } }));

// True needs the folder in the new list and not in the old one. "[" is no valid JSON and counts as
// an empty list.
test.each([
	[null, '["/projects/harbour"]', true],
	['["/projects/crane"]', '["/projects/crane","/projects/harbour"]', true],
	['["/projects/harbour"]', '["/projects/harbour","/projects/crane"]', false],
	['["/projects/harbour"]', null, false],
	["[", '["/projects/crane"]', false],
])("of the list %s, which became %s, the open project learns whether it was meant: %s", async (oldValue, newValue, expected) => {
	const event = { key: "korvale-editor-trusted-projects", oldValue, newValue } as StorageEvent;
	expect(await isNewlyTrusted(event, "/link/harbour")).toBe(expected);
	expect(await isNewlyTrusted({ ...event, key: "editor-theme" }, "/link/harbour")).toBe(false);
});
