/*
 * Checks how arguments become a work, a folder and option values, what message wrong ones give,
 * and when environment variables supply the storage options. Only the storage case touches the
 * disk, in a temporary folder that is removed when the test ends.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { readCommandLine, readStorageVariables } from "./command-line.ts";

test("folder and options are read, and the current folder is the usual one", () => {
	expect(readCommandLine(["pack", "--optimize", "games/first"])).toMatchObject({
		work: "pack",
		projectFolder: resolve("games/first"),
		values: { optimize: true, "merge-decals": false },
	});
	expect(readCommandLine(["upload"])).toMatchObject({ work: "upload", projectFolder: resolve(".") });
	expect(readCommandLine(["pack", "--help"]).work).toBe("help");
});

test.each([
	[[], "No command was given."],
	[["pakc"], 'Unknown command "pakc".'],
	[["pack", "--optimise"], "Unknown option '--optimise'."],
	[["pack", "one", "two"], 'Only one folder can be given: "two" is too many.'],
])("%j is refused with the reason and how the command is called", (args, reason) => {
	// The usage must follow the reason directly, so "--optimise" fails here if the advice that
	// Node.js appends stays in between.
	expect(() => readCommandLine(args)).toThrow(`${reason}\n\nkorvale-editor-cli pack`);
});

test("variables name the storage where there is no .env file", () => {
	const folder = mkdtempSync(join(tmpdir(), "upload-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const variables = { SPACE_REGION: "here", SPACE_KEY: "key" };
	expect(readStorageVariables(folder, variables)).toMatchObject({ region: "here", accessKeyId: "key" });
	// An empty file is enough: that it exists turns the variables off, not what it holds.
	writeFileSync(join(folder, ".env"), "");
	expect(readStorageVariables(folder, variables)).toEqual({});
});
