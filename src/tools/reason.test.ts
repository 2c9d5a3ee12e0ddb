/*
 * Compares the words of `reasonOf` with real failures of the file system, and with errors written
 * by hand for what can't be provoked on every machine.
 */
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { reasonOf } from "./reason.ts";

/**
 * The apostrophe and the comma are there on purpose: neither may cut the path short in the
 * message.
 */
const missing = join(tmpdir(), "it's, not there");

test.each([
	["a missing file", () => readFileSync(missing), `there is no "${missing}"`],
	["a missing file that is moved", () => renameSync(missing, "/else"), `there is no "${missing}"`],
	["a folder in place of a file", () => writeFileSync(tmpdir(), ""), `"${tmpdir()}" is a folder`],
	["a name beyond all limits", () => readFileSync(join(tmpdir(), "x".repeat(300))), "the name is too long"],
	[
		"a system that watches enough files",
		() => {
			throw new Error("ENOSPC: System limit for number of file watchers reached, watch '/game/src'");
		},
		"the system can't watch more files (on Linux, raise fs.inotify.max_user_watches)",
	],
	[
		"a folder that Windows holds",
		() => {
			throw new Error("EPERM: operation not permitted, rename 'C:\\game\\assets\\a.scene' -> 'C:\\game\\assets\\b.scene'");
		},
		'another program uses "C:\\game\\assets\\a.scene". End the running game, or close the project and open it again',
	],
	[
		"a full disk behind other words",
		() => {
			// Only the part with the code is replaced, so the words before it stay.
			throw new Error("Nothing was saved: ENOSPC: no space left on device, write");
		},
		"Nothing was saved: the disk is full",
	],
	[
		"what is no failure of the system",
		() => {
			// This has the shape of a system failure, with "ERROR" as the code and "got" as the
			// call. No words are known for that code, so the text stays.
			throw new Error("src/a.ts: ERROR: Unexpected end, got 'b'");
		},
		"src/a.ts: ERROR: Unexpected end, got 'b'",
	],
])("%s is told in words", (_, fail, reason) => {
	// Stays empty if nothing is thrown, which then fails the comparison.
	let told = "";
	try {
		fail();
	} catch (error) {
		told = reasonOf(error);
	}
	expect(told).toBe(reason);
});
