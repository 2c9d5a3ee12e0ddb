/*
 * Looks up every listed asset name, so that a failure shows the names that lack a kind.
 */
import { expect, test, vi } from "vitest";
import { listAssetNames } from "./index.ts";
import { getKindOfName } from "./kind.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

test("each kind in the list has a file that says how it behaves", () => {
	expect(listAssetNames().filter((name) => !getKindOfName(name))).toEqual([]);
});
