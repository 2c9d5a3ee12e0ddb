/*
 * Tests `isCrouching` with bare objects in place of events and pages, so that only the key, Ctrl
 * and the pointer lock differ.
 */
import type { PageWindow } from "desktop-shell/page";
import { expect, test, vi } from "vitest";
import { isCrouching } from "./frame.ts";

vi.mock("desktop-shell/page", () => import("../../../../../../tests/support/file-shell.ts"));

// Upper and lower case both occur, since the kept keys are compared in upper case.
test.each([
	["q", true, true],
	["s", true, false],
	["B", true, false],
	["q", false, false],
])("Ctrl+%s while the pointer is locked: %s, is the game's alone: %s", (key, isLocked, expected) => {
	const page = { document: { pointerLockElement: isLocked ? {} : null } } as PageWindow;
	expect(isCrouching({ isTrusted: true, ctrlKey: true, key } as KeyboardEvent, page)).toBe(expected);
	expect(isCrouching({ isTrusted: true, ctrlKey: false, key } as KeyboardEvent, page)).toBe(false);
});
