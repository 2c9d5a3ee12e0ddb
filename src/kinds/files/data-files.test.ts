/*
 * Checks that `createMismatchError` picks its message by the first bytes of the content.
 */
import { expect, test } from "vitest";
import { createMismatchError } from "./data-files.ts";

// Only the opening of the pointer text is compared, so "half of it" counts as cut off.
test("vertices that are still in Git LFS are no damaged ones: the error says how to get them", () => {
	const describe = (text: string) => createMismatchError("geometries/rock", "the mesh", new TextEncoder().encode(text)).message;
	expect(describe("version https://git-lfs.github.com/spec/v1\noid sha256:4d7a\nsize 12345\n")).toMatch(/rock.*git lfs pull/);
	expect(describe("half of it")).toMatch(/rock.*cut off/);
});
