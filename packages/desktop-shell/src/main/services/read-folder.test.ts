/*
 * Runs folder listing and several searches on a real temporary folder, while the platform and the
 * answers of `Dirent` are faked. Each test starts with a fresh tree that has a visible file, a
 * hidden one and a link back to its own root.
 */
import { Dirent, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { composePath } from "../file-access.ts";
import { findHidden } from "./find-hidden.ts";
import { findByPattern } from "./glob.ts";
import { listFolders } from "./list-folders.ts";
import { listTree } from "./list-tree.ts";
import { listFiles } from "./read-folder.ts";

let root: string;

beforeEach(() => {
	root = mkdtempSync(join(tmpdir(), "synced-"));
	mkdirSync(join(root, "textures"));
	for (const name of ["wood.png", ".hidden.tmp"]) {
		writeFileSync(join(root, "textures", name), "");
	}
	// A search that followed this link would also find `loop/textures/wood.png`, and the exact
	// results below would no longer match.
	symlinkSync(root, join(root, "loop"));
});

afterEach(() => {
	// Restored first, so that the removal runs with the real platform and `Dirent`.
	vi.restoreAllMocks();
	rmSync(root, { recursive: true });
});

test("searches enter the folders of a synchronized project, which Windows may list as links, and still follow no real ones", async () => {
	vi.spyOn(process, "platform", "get").mockReturnValue("win32");
	// With these three fakes, the real folder, the files and the link all look alike. Only
	// `lstat`, whose `Stats` objects aren't faked, can still tell them apart.
	vi.spyOn(Dirent.prototype, "isSymbolicLink").mockReturnValue(true);
	vi.spyOn(Dirent.prototype, "isDirectory").mockReturnValue(false);
	vi.spyOn(Dirent.prototype, "isFile").mockReturnValue(false);
	expect((await listTree(root, [])).names).toBe("textures/wood.png");
	expect(await listFolders(root, [])).toBe("textures");
	expect(await findHidden(root, [".tmp"])).toEqual(["textures/.hidden.tmp"]);
	expect(await findByPattern(["**/*.png"], { cwd: root })).toEqual(["textures/wood.png"]);
	expect((await listFiles(root)).sort()).toEqual(["textures/.hidden.tmp", "textures/wood.png"]);
});

test("names that a Mac writes with two characters for one are listed as git has them, if the disk finds them so", async () => {
	// The first name has a `u` followed by a combining diaeresis, the second has the single
	// character `ü`.
	const [name, composed] = ["T\u0075\u0308r.png", "T\u00fcr.png"];
	writeFileSync(join(root, name), "");
	const list = () => listFiles(root).then((names) => names.filter((name) => name.startsWith("T")));
	vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
	expect(await list()).toEqual([name]);
	// As on a Mac's own disks, which find both.
	writeFileSync(join(root, composed), "");
	// Both files are now listed under the composed name, so the set removes the duplicate.
	expect(new Set(await list())).toEqual(new Set([composed]));
	// A path that doesn't exist is composed too.
	expect([composePath(join(root, name)), composePath(`/gone/${name}`)]).toEqual([join(root, composed), `/gone/${composed}`]);
});
