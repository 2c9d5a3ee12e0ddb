/*
 * Walks one temporary project through being uploaded, copied and moved on the real disk, and
 * checks after each stage which project counts as the uploaded original.
 */
import { cp, mkdir, mkdtemp, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findUploadedOriginal, noteUpload } from "./upload-note.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a copied project knows whose game was uploaded, until it has uploaded its own; one that was only moved is the same", async () => {
	const folder = await mkdtemp(join(tmpdir(), "upload-"));
	onTestFinished(() => rm(folder, { recursive: true }));
	const [first, second, moved] = ["first", "second", "moved"].map((name) => join(folder, name)) as [string, string, string];
	await mkdir(first);
	expect(await findUploadedOriginal(first)).toBeNull();
	await noteUpload(first);
	await cp(first, second, { recursive: true });
	// The copy has taken the note along, which still holds the real path of `first`. In `first`
	// itself that path matches, so nothing is reported.
	expect([await findUploadedOriginal(first), await findUploadedOriginal(second)]).toEqual([null, first]);
	await noteUpload(second);
	await rename(first, moved);
	// The note in the moved folder names a path that no longer exists, which doesn't count as
	// another project.
	expect([await findUploadedOriginal(moved), await findUploadedOriginal(second)]).toEqual([null, null]);
});
