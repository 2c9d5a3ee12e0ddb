/*
 * Runs the search on a real temporary folder, first with only a folder whose name ends like a
 * project file, then with the file itself.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findProjectFile } from "./find-project-file.ts";

// Vitest hoists this above the imports, so the tested module already gets the substitute.
vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));

test("the project's file is found beside what the editor keeps in the project", async () => {
	const folder = await mkdtemp(join(tmpdir(), "korvale-find-"));
	onTestFinished(() => rm(folder, { recursive: true }));
	await mkdir(join(folder, ".kvleditor"));
	await expect(findProjectFile(folder)).rejects.toThrow("holds no project");
	await writeFile(join(folder, "game.kvleditor"), "{}");
	expect(await findProjectFile(folder)).toBe(`${folder}/game.kvleditor`);
});
