/*
 * Checks how files are written and copied when the disk refuses to set rights, and which failures
 * must still reach the caller. The spies sit on the promises object of node:fs, which the tested
 * functions use as well. Everything else works on real files in a temporary folder.
 */
import { promises as fs, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { changeText, copyContent, copyFile, writeFile } from "./write-file.ts";

let folder: string;

beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "no-rights-"));
});

afterEach(() => {
	vi.restoreAllMocks();
	rmSync(folder, { recursive: true });
});

/**
 * Affects both functions until the mocks are restored. A second call replaces the error code.
 */
const refuse = (code: string) => {
	const refused = Object.assign(new Error(`${code}: operation not permitted`), { code });
	vi.spyOn(fs, "chmod").mockRejectedValue(refused);
	vi.spyOn(fs, "copyFile").mockRejectedValue(refused);
};

test.each(["EPERM", "ENOTSUP"])("files are replaced, changed and copied on a disk that answers rights with %s", async (code) => {
	const [wood, copy, other] = ["wood", "copy", "other"].map((name) => join(folder, name)) as [string, string, string];
	writeFileSync(wood, "old");
	refuse(code);
	await writeFile(wood, "new");
	await changeText(wood, (text) => `${text}er`);
	await copyFile(wood, copy);
	// The first copy creates the target, this one replaces it.
	await copyFile(wood, copy);
	await copyContent(wood, other);
	expect([wood, copy, other].map((path) => readFileSync(path, "utf8"))).toEqual(["newer", "newer", "newer"]);
	// The fallback that copies through streams must refuse an existing target, too.
	await expect(copyContent(wood, other)).rejects.toThrow("EEXIST");
});

test("a secret isn't written where others could read it, and other failures are told", async () => {
	const file = join(folder, "token");
	writeFileSync(file, "old");
	refuse("EPERM");
	// With an explicit mode, a failing chmod is not ignored, not even for EPERM.
	await expect(writeFile(file, "new", 0o600)).rejects.toThrow("EPERM");
	refuse("EIO");
	await expect(writeFile(file, "new")).rejects.toThrow("EIO");
	// The old content remains, and no temporary file is left beside it.
	expect([readFileSync(file, "utf8"), readdirSync(folder)]).toEqual(["old", ["token"]]);
});
