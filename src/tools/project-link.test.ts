/*
 * Follows real symbolic links in a temporary folder, one to a project file and one to the folder
 * around it.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { followProjectLink } from "./project-link.ts";

test("a link to a project file stands for the file, and one to its folder is a name of the folder", async () => {
	// The temporary folder can itself lie behind a link, which would make the expected paths
	// differ from the resolved ones.
	const folder = await realpath(await mkdtemp(join(tmpdir(), "links-")));
	onTestFinished(() => rm(folder, { recursive: true }));
	const file = join(folder, "game/project.kvleditor");
	await mkdir(join(folder, "game"));
	await writeFile(file, "{}");
	await symlink(file, join(folder, "on the desktop.kvleditor"));
	await symlink("game", join(folder, "work"));
	const follow = (name: string) => followProjectLink(join(folder, name), realpath);
	expect(await follow("on the desktop.kvleditor")).toBe(file);
	expect(await follow("work/project.kvleditor")).toBe(join(folder, "work/project.kvleditor"));
	// Resolving a missing file fails, and the path comes back unchanged.
	expect(await follow("missing.kvleditor")).toBe(join(folder, "missing.kvleditor"));
});
