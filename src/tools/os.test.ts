/*
 * Checks that Ctrl in a menu click counts for selecting on Linux but not on macOS, by changing the
 * mocked platform before each call.
 */
import { expect, test, vi } from "vitest";
import { getMenuKeys } from "./os.ts";

const application = vi.hoisted(() => ({ platform: "" }));
vi.mock("desktop-shell/page", () => ({ application }));

test.each([
	["darwin", false],
	["linux", true],
])("on %s, a click with Ctrl that opens a menu adds to the selection: %s", (platform, adds) => {
	application.platform = platform;
	expect(getMenuKeys({ ctrlKey: true, metaKey: false, shiftKey: false }).ctrlKey).toBe(adds);
});
