/*
 * These tests check when the search for a script's properties compiles again and when it reuses a
 * result. The compiler is replaced by a mock that names two real files in a temporary folder as
 * its sources, so that only their modification times decide what happens.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { projectConfiguration } from "../../../../tools/project-configuration.ts";
import { readScriptProperties } from "../../../../tools/scripts/read-properties.ts";
import type { EditorWindow } from "../../../editor-window.ts";
import { findScriptProperties } from "./find-properties.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));
vi.mock("../../../../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));
vi.mock("../../../../tools/scripts/read-properties.ts", () => ({ readScriptProperties: vi.fn() }));

test("a script is looked through again when something changes that it imports, and only then", async () => {
	const folder = mkdtempSync(join(tmpdir(), "properties-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	projectConfiguration.path = join(folder, "project.kvleditor");
	mkdirSync(join(folder, "src"));
	const sources = ["enemy.ts", "base.ts"].map((name) => join(folder, "src", name)) as [string, string];
	for (const path of sources) {
		writeFileSync(path, "");
		// Both times lie far in the past. A source changed at or after the start of a compilation
		// is cached with empty times, and would be compiled again at the next request.
		utimesSync(path, 1000, 1000);
	}
	vi.mocked(readScriptProperties).mockImplementation(async () => ({ output: [], sources }));
	const find = () => findScriptProperties({} as EditorWindow, "enemy.ts", sources[0]); // only asked to tell errors
	// Neither call finds a cached result, so the single compilation counted below shows that they
	// shared one search.
	const [first] = await Promise.all([find(), find()]);
	expect(await find()).toBe(first);
	expect(readScriptProperties).toHaveBeenCalledTimes(1);
	// Only the imported file changes here, not the script that is asked for.
	utimesSync(sources[1], 2000, 2000);
	expect(await find()).not.toBe(first);
	expect(readScriptProperties).toHaveBeenCalledTimes(2);
});
