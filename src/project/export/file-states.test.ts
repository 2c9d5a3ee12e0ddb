/*
 * Builds a small project in a temporary folder, with one scene whose link has an empty path, and
 * compares what `FileStates` describes before and after a file appears outside the scene.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { FileStates } from "./file-states.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a link for which no scene was chosen doesn't make a game depend on the whole project", async () => {
	const folder = mkdtempSync(join(tmpdir(), "states-"));
	const scenePath = join(folder, "assets/level.scene");
	mkdirSync(join(scenePath, "sceneLinks"), { recursive: true });
	mkdirSync(join(folder, "public"));
	writeFileSync(join(scenePath, "sceneLinks/link.json"), JSON.stringify({ _relativePath: "" }));
	// A new `FileStates` each time: one instance lists a scene only once and would miss later
	// changes.
	const describe = async () => (await new FileStates(folder).read(scenePath)).describe(scenePath);
	const before = await describe();
	writeFileSync(join(folder, "public/picture.png"), "");
	expect(await describe()).toEqual(before);
	rmSync(folder, { recursive: true });
});
