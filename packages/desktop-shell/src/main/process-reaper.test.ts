/*
 * Checks that ProcessReaper runs its program in the program's own folder: a small script writes
 * its working folder to a file beside itself, and the test polls until that file has the expected
 * path.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ProcessReaper } from "./process-reaper.ts";

test("what ends other programs finds none in the folder where the application was started", async () => {
	// process.cwd() returns a path without links, but the temporary folder can be behind one, as
	// on macOS.
	const folder = realpathSync(mkdtempSync(join(tmpdir(), "reaper-")));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const program = join(folder, "reaper.cjs");
	writeFileSync(program, 'require("node:fs").writeFileSync(__filename + ".folder", process.cwd())');
	new ProcessReaper(program).watch(process.pid);
	await expect.poll(() => readFileSync(`${program}.folder`, "utf8")).toBe(folder);
});
