import { expect, test, vi } from "vitest";
import { findInspectors } from "./object-inspector.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("with nothing selected, no table has anything to show", () => {
	expect(findInspectors(null)).toEqual([]);
});

test("objects that plug-ins bring for files are shown as files", () => {
	expect(findInspectors({ isFileInspectorObject: true, absolutePath: "/game/assets/wood.png" })).toHaveLength(1);
});
