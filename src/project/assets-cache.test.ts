/*
 * Checks that recorded asset moves chain, survive on disk, and get written into the project's
 * files. The shell, the progress display and the worker are mocked, so everything runs in this
 * thread. The cache is module state that both tests share, so it is emptied before each of them.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { project, startWithSceneFolder } from "../../tests/support/scene-folder.ts";
import { replaceMovedPaths } from "../tools/assets/replace-paths.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { applyAssetsCache, assetsCache, forgetAssetsCache, getMovedPath, recordAssetMoves, saveAssetsCache } from "./assets-cache.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));
/** The worker's own work, in this thread. */
vi.mock("../tools/assets/files-replace.ts", () => ({
	async replacePathsInFiles({ allFiles, entries }: { allFiles: string[]; entries: Parameters<typeof replaceMovedPaths>[1] }) {
		const failures = [];
		for (const path of allFiles) {
			// A path with "stubborn" in it reports a failure and stays unwritten, which gives
			// applyAssetsCache a file that can't follow.
			if (path.includes("stubborn")) {
				failures.push({ path, message: "EACCES" });
			} else {
				await writeFile(path, replaceMovedPaths(await readFile(path, "utf8"), entries));
			}
		}
		return failures;
	},
}));

startWithSceneFolder();
beforeEach(() => {
	// The cache uses only the folder of this path, to find its file under "assets".
	projectConfiguration.path = join(project(), "project.kvleditor");
	forgetAssetsCache();
});
afterEach(() => {
	projectConfiguration.path = null;
});

test("whoever looks up an asset finds where it went last", () => {
	recordAssetMoves(new Map([["assets/a.png", "assets/b.png"]]));
	recordAssetMoves(new Map([["assets/b.png", "assets/c.png"]]));
	expect(getMovedPath("assets/a.png")).toBe("assets/c.png");
	// At this point a and b both lead to c. This move turns both to a, then drops the entry for a
	// itself, so the lookup falls back to the path it was given.
	recordAssetMoves(new Map([["assets/c.png", "assets/a.png"]]));
	expect(getMovedPath("assets/a.png")).toBe("assets/a.png");
	// The cache has no prototype, so names that plain objects inherit find nothing.
	expect(getMovedPath("constructor")).toBe("constructor");
});

test("moves outlive the window, reach every kind of file, and stay for those that could not follow", async () => {
	recordAssetMoves(new Map([["assets/old.png", "assets/new.png"]]));
	await saveAssetsCache();
	// With the memory empty, the next lookup has to read the saved file.
	forgetAssetsCache();
	expect(getMovedPath("assets/old.png")).toBe("assets/new.png");

	const reference = '{"name":"assets/old.png"}';
	const names = ["a.material", "a.npss", "a.gui", "a.ragdoll", "main.scene/meshes/1.json", "stubborn.material"];
	await mkdir(join(project(), "assets/main.scene/meshes"));
	for (const name of names) {
		await writeFile(join(project(), "assets", name), reference);
	}
	const { editor, lines } = createSceneEditor();
	expect(await applyAssetsCache(editor)).toBe(false);
	for (const name of names.slice(0, -1)) {
		expect(await readFile(join(project(), "assets", name), "utf8"), name).toBe('{"name":"assets/new.png"}');
	}
	expect(lines.join()).toContain("stubborn.material");
	// One failure keeps the whole list of moves, though five files have already been rewritten.
	expect(Object.keys(assetsCache)).toEqual(["assets/old.png"]);
});
