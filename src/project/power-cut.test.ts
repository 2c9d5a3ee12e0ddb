/*
 * Saves a scene on a small ext4 disk that is mounted from an image file, and copies the image
 * during and after the save. Each copy is then mounted and loaded by itself, and must hold either
 * the scene before the save or the one after it. The disk is mounted while the module loads,
 * because `runIf` needs to know by then whether that worked.
 */
import { execFileSync } from "node:child_process";
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { setTimeout } from "node:timers/promises";
import { MeshBuilder } from "korvale";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { shell } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import {
	compare,
	createScene,
	type Folder,
	openScene,
	project,
	readFolder,
	startWithSceneFolder,
	trouble,
} from "../../tests/support/scene-folder.ts";
import { loadScene } from "./load/scene.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));
vi.mock("./progress.tsx", () => import("../../tests/support/progress.ts"));

// The scene lies on a disk that is a file. What this file holds at a moment is what a power cut would leave then.

const usualFolder = tmpdir();
/**
 * Created before TMPDIR changes, so the image and its copies lie outside the mounted disk.
 */
const folder = mkdtempSync(join(usualFolder, "disk-"));
const image = join(folder, "disk");
const disk = join(folder, "mounted");

/**
 * False means that the program is missing as well as that it failed, so a machine without these
 * tools just skips the test.
 */
function run(program: string, ...args: string[]): boolean {
	try {
		execFileSync(program, args, { stdio: "ignore" });
		return true;
	} catch {
		return false;
	}
}

/** Names reach this disk after a second instead of five; contents still after thirty. */
const mount = (image: string, path: string) => {
	mkdirSync(path);
	return run("mount", "-o", "loop,commit=1", image, path);
};

/** Not everybody may mount disks. */
const hasDisk = run("truncate", "--size=64M", image) && run("mkfs.ext4", "-q", image) && mount(image, disk);

// `tmpdir()` reads this variable at each call, so temporary folders made from here on lie on the
// mounted disk.
beforeAll(() => {
	process.env.TMPDIR = hasDisk ? disk : usualFolder;
});
startWithSceneFolder();
afterAll(() => {
	process.env.TMPDIR = usualFolder;
	// Comes before the removal, since a folder can't be removed while a disk is mounted in it.
	run("umount", disk);
	rmSync(folder, { recursive: true });
});

/** The scene as somebody finds it who starts the computer again. */
async function readAfterPowerCut(copy: string, read: (project: string) => Promise<Folder>): Promise<Folder> {
	const path = `${copy}, mounted`;
	expect(mount(copy, path)).toBe(true);
	try {
		// The project has the same place in the copy as on the original disk, so its relative path
		// is carried over.
		return await read(join(path, relative(disk, project())));
	} finally {
		run("umount", path);
	}
}

test.runIf(hasDisk)(
	"a power cut during or after a save leaves the scene as it was, or with all that was saved",
	async () => {
		const { saved } = await createScene();
		const { scene, save } = await openScene();
		for (let number = 0; number < 100; number++) {
			MeshBuilder.CreateBox(`New ${number}`, { size: number + 1 }, scene).id = `new-${number}`;
		}
		scene.getNodeById("morphed")!.dispose();
		scene.getNodeById("lamp")!.name = "Other lamp";

		const copies: string[] = [];
		const copy = () => {
			copies.push(join(folder, `copy ${copies.length}`));
			copyFileSync(image, copies.at(-1)!);
		};
		let changes = 0;
		shell.beforeChange = () => {
			// Copies are taken at calls 40, 80, 120 and so on.
			if (++changes % 40 === 0) {
				copy();
			}
		};
		expect(await save()).toBe(true);
		shell.beforeChange = () => {};
		// Copies from this index on were taken after the save had resolved.
		const count = copies.length;
		copy();
		// Longer than the commit interval of one second that the disk is mounted with.
		await setTimeout(1500);
		copy();

		const edited = await readFolder();
		const outcomes: string[] = [];
		for (const copy of copies) {
			const found = await readAfterPowerCut(copy, async (project) => {
				const { editor, lines } = createSceneEditor();
				await loadScene(editor, project, join(project, "assets/main.scene"));
				expect(trouble(lines)).toEqual([]);
				return readFolder(join(project, "assets/main.scene"));
			});
			outcomes.push(compare(saved, found).length === 0 ? "old" : compare(edited, found).length === 0 ? "new" : "a mixture");
		}
		expect(outcomes.slice(count)).toEqual(["new", "new"]);
		// The set keeps the order of first appearance: the earliest copy must be an old one, and a
		// single mixture would add a third entry.
		expect([...new Set(outcomes)]).toEqual(["old", "new"]);
	},
	100_000,
);
