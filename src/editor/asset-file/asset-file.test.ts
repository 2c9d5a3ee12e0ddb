/*
 * Checks how `AssetFile` reads, saves, merges and follows a file, using real files in a new
 * temporary folder for each test. The page's shell, the toaster and the watcher are replaced, so a
 * test can make a write fail, read the notices as plain strings and decide when a change on the
 * disk is noticed. Most tests go through `open`, which writes a file, opens it and hands out the
 * record that stands for the editor's state; edits are plain assignments to it. A change by others
 * is written directly to the disk and stays unnoticed until the recorded watcher callback is
 * called or a save compares the file's state.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { PlainRecord } from "korvale";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { gitIn } from "../../../tests/support/git.ts";
import { recordMoves } from "../../project/moves/asset-moves.ts";
import { onAssetRewrittenObservable, onAssetsMovedObservable } from "../../tools/asset-broadcasts.ts";
import { onConsoleLineObservable } from "../../tools/console-lines.ts";
import { listen } from "../../tools/listen.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { onEditedObservable } from "../../tools/undoredo.ts";
import { isKnownUnsaved } from "../unsaved-work.ts";
import { AssetFile } from "./asset-file.ts";
import { type AssetFormat, jsonFile, packageFolder } from "./formats.ts";

/**
 * Vitest moves `vi.mock` calls above the imports, so what their factories use must be hoisted as
 * well.
 */
const notices = vi.hoisted(() => [] as string[]);
const watches = vi.hoisted(() => new Map<string, () => void>());

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../tools/dom.ts", () => ({ commitTypedText() {} }));
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: async () => true }));
// A notice is recorded as its text and description joined by ". ", so a save without a description
// gives exactly "GUI saved". Dismissing does nothing here: a notice that was taken back still
// counts in `notices`.
vi.mock("../../ui/toaster.tsx", () => {
	const tell = (text: string, options?: { description?: string }) =>
		void notices.push([text, options?.description].filter(Boolean).join(". "));
	return { toast: { success: tell, warning: tell, error: tell, dismiss() {} } };
});
// Nothing is really watched. The callback is kept under its path, and a file that moves stops its
// old watch before it starts the new one, so the entry is found under the present path.
vi.mock("./watch.ts", () => ({
	watchAsset(path: string, _: unknown, onChange: () => void) {
		watches.set(path, onChange);
		return () => watches.delete(path);
	},
}));

let folder = "";
beforeEach(async () => {
	folder = await mkdtemp(join(tmpdir(), "asset-file-"));
	await mkdir(join(folder, "trash"));
	shell.trash = join(folder, "trash");
	notices.length = 0;
});
// Without a project path a save skips git and the numbered files. Tests that need these set the
// path themselves, and it must not leak into the next test.
afterEach(async () => {
	projectConfiguration.path = null;
	shell.reset();
	await rm(folder, { recursive: true, force: true });
});

const inFolder = (name: string) => join(folder, name);
const read = async (name = "menu.gui") => JSON.parse(await readFile(inFolder(name), "utf8"));
/**
 * A string is written as it is, so that damaged JSON can be put on the disk.
 */
const write = (content: object | string, name = "menu.gui") =>
	writeFile(inFolder(name), typeof content === "string" ? content : JSON.stringify(content));

async function open(content: object | string, { format = jsonFile(4) as AssetFormat<PlainRecord>, name = "menu.gui", tab = "menu" } = {}) {
	await write(content, name);
	let edited: PlainRecord = {};
	const file = new AssetFile({
		path: inFolder(name),
		tab,
		format,
		// Throws before `edited` is replaced, as `show` has to keep the previous content when it
		// refuses one.
		show(record) {
			if (record["isStrange"]) {
				throw new Error("this is no menu");
			}
			edited = record;
		},
		// Hands out the live object, not a copy. A save has to clone it, or edits made during the
		// save would get into what is being written.
		collect: () => edited,
		// Because this is defined, a save never takes the shortcut of writing nothing when there
		// is no edit. The added value is in the file but not in `edited`, so it must not count as
		// an edit.
		complete: (record) => ({ ...record, base64String: "made now" }),
		followMoves: (moves) => {
			edited["image"] = moves.get(edited["image"]) ?? edited["image"];
		},
		savedNotice: "GUI saved",
	});
	await file.open();
	return {
		file,
		// A getter, since `show` replaces the object. Tests that destructure `edited` keep the
		// object of that moment, which is only right as long as no other content is shown
		// afterwards.
		get edited() {
			return edited;
		},
		/** Another program does it, and the watcher tells. */
		async letOthers(work: () => Promise<unknown>) {
			// The order matters: the callback only queues a look at the disk, which must find the
			// finished work.
			await work();
			watches.get(file.path)!();
			// Its look at the file is queued, and a save waits for it.
			await (file as unknown as { _running: Promise<unknown> })._running;
		},
	};
}

test("only edits that the file doesn't have are unsaved, whatever a save adds", async () => {
	const window = await open({ title: "Menu" });
	expect(window.file.isUnsaved()).toBe(false);
	window.edited["title"] = "Start";
	expect(window.file.isUnsaved()).toBe(true);
	// Going back to the stored title makes the file saved again: contents are compared, and edits
	// aren't counted.
	window.edited["title"] = "Menu";
	expect(window.file.isUnsaved()).toBe(false);
	window.edited["title"] = "Start";
	expect(await window.file.save()).toBe(true);
	expect(window.file.isUnsaved()).toBe(false);
	expect(await read()).toEqual({ title: "Start", base64String: "made now" });
	expect(notices).toEqual(["GUI saved"]);
});

test("a tab is known to be unsaved from its edits until its file has them", async () => {
	const { file, edited } = await open({ title: "Menu" }, { tab: "marked" });
	edited["title"] = "Start";
	onEditedObservable.notify({ isShown: true, isAside: true });
	// The mark isn't set in the same step as the edit, so it is polled for, for up to 5000 ms.
	await vi.waitFor(() => expect(isKnownUnsaved("marked")).toBe(true), 5000);
	expect(isKnownUnsaved("another")).toBe(false);
	await file.save();
	await vi.waitFor(() => expect(isKnownUnsaved("marked")).toBe(false), 5000);
});

test("a number that is too large for others stays what it was", async () => {
	const window = await open('{"title": "Menu", "limit": 1e999}');
	window.edited["title"] = "Start";
	await window.file.save();
	// Compared as text, since `JSON.parse` turns 1e999 into Infinity, and `JSON.stringify` would
	// write that as null.
	expect(await readFile(inFolder("menu.gui"), "utf8")).toContain('"limit": 1e999');
});

test("an edit made while a save runs is in the next one", async () => {
	const window = await open({ title: "Menu" });
	window.edited["title"] = "First";
	const first = window.file.save();
	// Lets the first save begin and clone "First". Without this pause it would still be waiting,
	// and the later calls would share it.
	await new Promise((resolve) => setTimeout(resolve));
	window.edited["title"] = "Second";
	// The second call queues a new save and the third gets the same promise, so three calls make
	// two writes and two notices.
	expect(await Promise.all([first, window.file.save(), window.file.save()])).toEqual([true, true, true]);
	expect((await read())["title"]).toBe("Second");
	expect(notices).toHaveLength(2);
});

test("an edit made while the file is written stays unsaved", async () => {
	const { file, edited } = await open({ title: "Menu" });
	edited["title"] = "First";
	// Runs when the copy with "First" has already been taken. The saved fingerprint is that of the
	// copy, so "Second" still counts as an edit.
	shell.beforeChange = () => {
		edited["title"] = "Second";
	};
	expect(await file.save()).toBe(true);
	expect([(await read())["title"], file.isUnsaved()]).toEqual(["First", true]);
});

test.each([
	["no JSON", "{ damaged", /JSON/],
	["no JSON object", "[]", /JSON object/],
	["of another kind", { isStrange: true }, /no menu/],
])("a file that is %s says why, is never written, and opens once it is mended", async (_, content, reason) => {
	const window = await open(content);
	expect(window.file.problem).toMatch(reason);
	expect(await window.file.save()).toBe(false);
	expect(window.file.isUnsaved()).toBe(false);
	// While there is a problem nothing counts as unsaved, so the changed file is simply read
	// again, which clears the problem.
	await window.letOthers(() => write({ title: "Mended" }));
	expect([window.file.problem, window.edited["title"]]).toEqual([null, "Mended"]);
});

test("what others change shows at once, and never takes unsaved edits away", async () => {
	const window = await open({ title: "Menu" });
	await window.letOthers(() => write({ title: "Theirs" }));
	expect(window.edited["title"]).toBe("Theirs");
	window.edited["title"] = "Mine";
	await window.letOthers(() => write({ title: "Theirs again" }));
	expect(window.edited["title"]).toBe("Mine");
	expect(notices).toEqual([expect.stringContaining("Others have changed")]);
	// The title was "Theirs" when last read, is "Mine" here and "Theirs again" on the disk. Both
	// sides changed it, so ours is written and their file goes to the trash.
	expect(await window.file.save()).toBe(true);
	expect((await read())["title"]).toBe("Mine");
	expect((await read("trash/menu.gui"))["title"]).toBe("Theirs again");
	// Nothing is unsaved after the save, so the file is read, and that fails. An editor that
	// already shows a content keeps it and only warns; `problem` stays null, so it can still save.
	await window.letOthers(() => write("{ half wri"));
	expect([window.file.problem, window.edited["title"]]).toEqual([null, "Mine"]);
});

test("a save keeps what others have changed beside it, and shows it", async () => {
	const window = await open({ title: "Menu", start: { left: 0 }, end: { left: 0 }, base64String: "before" });
	window.edited["title"] = "Mine";
	await window.letOthers(() => write({ title: "Menu", start: { left: 50 }, end: { left: 0 }, base64String: "theirs" }));
	expect(await window.file.save()).toBe(true);
	const joined = { title: "Mine", start: { left: 50 }, end: { left: 0 }, base64String: "made now" };
	// Ours changed `title`, theirs `start.left` from 0 to 50, and the result has both. The
	// thumbnail differs in all three versions, yet it is no conflict: the trash stays empty. As
	// the window lacked the 50, the save reads the file again and shows it.
	expect([await read(), window.edited, window.file.isUnsaved()]).toEqual([joined, joined, false]);
	expect(await readdir(inFolder("trash"))).toEqual([]);
	window.edited["end"] = { left: 10 };
	await window.file.save();
	expect(await read()).toEqual({ ...joined, end: { left: 10 } });
	expect(notices.at(-1)).toBe("GUI saved");
});

test.each(["the trash", "the disk"])("when %s refuses, the file stays and so do the edits", async (who) => {
	const window = await open({ title: "Menu" });
	window.edited["title"] = "Mine";
	// The watcher isn't called, so the save itself has to discover that the file has changed.
	await write({ title: "Theirs" });
	if (who === "the trash") {
		shell.trash = null;
	} else {
		shell.beforeChange = () => {
			throw new Error("ENOSPC: no space left on device, write");
		};
	}
	expect(await window.file.save()).toBe(false);
	expect((await read())["title"]).toBe("Theirs");
	expect(window.file.isUnsaved()).toBe(true);
	expect(notices.at(-1)).toMatch(who === "the trash" ? /trash/ : /disk is full/);
	// A failed save leaves no temporary file behind either.
	expect((await readdir(folder)).sort()).toEqual(["menu.gui", "trash"]);
});

test("it goes where the file is moved, and names what moved by new paths without an edit", async () => {
	const window = await open({ image: "assets/a.png" });
	await rename(inFolder("menu.gui"), inFolder("start.gui"));
	const moves = [{ from: inFolder("menu.gui"), to: inFolder("start.gui") }];
	// `moves` holds absolute paths and tells where the file itself went; `named` holds the paths
	// as contents spell them. The editor had no edits before, so its new image path becomes the
	// saved state.
	onAssetsMovedObservable.notify({ projectFolder: folder, moves, named: [["assets/a.png", "assets/b.png"]] });
	expect([window.file.name, window.edited["image"], window.file.isUnsaved()]).toEqual(["start.gui", "assets/b.png", false]);
	// The next save of the project writes the new paths into all files.
	await window.letOthers(() => write({ image: "assets/b.png" }, "start.gui"));
	expect(notices).toEqual([]);
	window.edited["title"] = "Start";
	expect(await window.file.save()).toBe(true);
	expect((await readdir(folder)).sort()).toEqual(["start.gui", "trash"]);
	expect(await readdir(inFolder("trash"))).toEqual([]);
});

test("a save that comes while its folder moves writes to the new path, and leaves nothing at the old one", async () => {
	projectConfiguration.path = inFolder("project.kvleditor");
	await mkdir(inFolder("assets/menus"), { recursive: true });
	const window = await open({ title: "Menu", image: "assets/menus/a.png" }, { name: "assets/menus/start.gui" });
	window.edited["title"] = "Mine";
	const [from, to] = ["assets/menus", "assets/screens"] as const;
	const named = new Map(["start.gui", "a.png"].map((name) => [`${from}/${name}`, `${to}/${name}`]));
	let save: Promise<boolean> | undefined;
	await recordMoves(folder, named, async () => {
		// The save starts at the old path and the folder is renamed under it, before the window is
		// told of any move.
		save = window.file.save();
		await rename(inFolder(from), inFolder(to));
		return [];
	});
	expect(await save).toBe(true);
	expect(await read(`${to}/start.gui`)).toMatchObject({ title: "Mine" });
	expect(await readdir(inFolder("assets"))).not.toContain("menus");
	// Only now does the window hear of it.
	onAssetsMovedObservable.notify({ projectFolder: folder, moves: [{ from: inFolder(from), to: inFolder(to) }], named: [...named] });
	expect([window.file.path, window.file.isUnsaved()]).toEqual([inFolder(`${to}/start.gui`), false]);
	expect(await window.file.save()).toBe(true);
	expect(await read(`${to}/start.gui`)).toMatchObject({ title: "Mine", image: `${to}/a.png` });
});

test("it takes over what the editor itself writes into the file, with and without unsaved edits", async () => {
	const before = { group: "Walk" };
	const after = { group: "Stroll" };
	// The first round has no edits beyond the new group, so the window counts as saved. In the
	// second, "Intro" differs from what was written and stays unsaved.
	for (const title of [undefined, "Intro"]) {
		const window = await open(before);
		// What is edited knows the group, and not only its name.
		Object.assign(window.edited, after, title && { title });
		await window.letOthers(async () => {
			// Told before the file is written: the stored content is then already `after`, and the
			// look at the disk recognizes it without a warning.
			onAssetRewrittenObservable.notify({ path: inFolder("menu.gui"), before, after });
			await write(after);
		});
		expect([window.file.isUnsaved(), notices]).toEqual([title !== undefined, []]);
	}
});

test("a save names by its new path what has moved, also without an edit", async () => {
	const window = await open({ image: "assets/a.png" });
	onAssetsMovedObservable.notify({ projectFolder: folder, moves: [], named: [["assets/a.png", "assets/b.png"]] });
	expect(window.file.isUnsaved()).toBe(false);
	await window.file.save();
	expect(await read()).toMatchObject({ image: "assets/b.png" });
});

test("a deleted file is written again by a save", async () => {
	const window = await open({ title: "Menu" });
	await window.letOthers(() => rm(inFolder("menu.gui")));
	expect(notices).toEqual([expect.stringContaining("gone")]);
	// With no file on the disk there is no version of others to merge or to keep, so the content
	// is just written.
	expect(await window.file.save()).toBe(true);
	expect((await read())["title"]).toBe("Menu");
});

test("a folder is saved as one: all of its files or none", async () => {
	await mkdir(inFolder("level.navmesh"));
	await write({ cells: 1 }, "level.navmesh/config.json");
	await write("old", "level.navmesh/old.bin");
	let content = {};
	const file = new AssetFile({
		path: inFolder("level.navmesh"),
		format: packageFolder,
		show: (found) => void (content = found),
		collect: () => content,
		savedNotice: "Saved",
	});
	await file.open();
	// JSON files of the folder arrive parsed, others as bytes: 111, 108, 100 spell "old".
	expect(content).toEqual({ "config.json": { cells: 1 }, "old.bin": new Uint8Array([111, 108, 100]) });
	content = { "config.json": { cells: 2 }, "new.bin": new Uint8Array([1]) };
	expect(file.isUnsaved()).toBe(true);
	shell.beforeChange = (_, path) => {
		if (path.includes("2")) {
			throw new Error("ENOSPC: no space left on device, write");
		}
	};
	expect(await file.save()).toBe(false);
	// Neither is `new.bin` there nor `old.bin` gone, although the new content asks for both.
	expect((await readdir(inFolder("level.navmesh"))).sort()).toEqual(["config.json", "old.bin"]);
	shell.beforeChange = () => {};
	expect(await file.save()).toBe(true);
	expect((await readdir(inFolder("level.navmesh"))).sort()).toEqual(["config.json", "new.bin"]);
	// A file that the new content no longer has goes to the trash, while the replaced
	// `config.json` does not, as nobody else had changed it.
	expect(await readdir(inFolder("trash"))).toEqual(["old.bin"]);
	expect((await read("level.navmesh/config.json"))["cells"]).toBe(2);

	const torn = '{ "cells": 3';
	await write(torn, "level.navmesh/config.json");
	watches.get(file.path)!();
	await expect.poll(() => notices.at(-1)).toMatch(/it can't be shown. .*JSON.*Here you see the version before/);
	expect([content, file.problem]).toMatchObject([{ "config.json": { cells: 2 } }, null]);
	// A second editor on the torn file has no earlier version to show. So it gets a `problem`, and
	// its save must leave the file untouched.
	const again = new AssetFile({
		path: inFolder("level.navmesh"),
		format: packageFolder,
		show: () => {},
		collect: () => ({}),
		savedNotice: "Saved",
	});
	await again.open();
	expect(again.problem).toMatch(/JSON/);
	expect(await again.save()).toBe(false);
	expect(await readFile(inFolder("level.navmesh/config.json"), "utf8")).toBe(torn);
	// Saves without an edit, because the file's state is no longer the known one. Their version
	// can't be read and so can't be merged, which counts as contested: it goes to the trash.
	expect(await file.save()).toBe(true);
	expect((await read("level.navmesh/config.json"))["cells"]).toBe(2);
	expect(await readFile(inFolder("trash/config.json"), "utf8")).toBe(torn);
});

test("of a folder that others have changed, too, the notice says that a save replaces their version", async () => {
	await mkdir(inFolder("level.navmesh"));
	await write({ cells: 1 }, "level.navmesh/config.json");
	let cells = 1;
	const collect = () => ({ "config.json": { cells } });
	const file = new AssetFile({ path: inFolder("level.navmesh"), format: packageFolder, show: () => {}, collect, savedNotice: "Saved" });
	await file.open();
	cells = 2;
	await write({ cells: 3000 }, "level.navmesh/config.json");
	watches.get(file.path)!();
	await expect.poll(() => notices.at(-1)).toMatch(/Others have changed .*replaces their version, which goes to the trash/);
	expect(await file.save()).toBe(true);
	expect(await read("trash/config.json")).toEqual({ cells: 3000 });
});

test.each([
	["a GUI", "menu.gui", "menu.gui", jsonFile(4)],
	["a navigation mesh", "level.navmesh", "level.navmesh/config.json", packageFolder],
])(
	"of two versions that git could not merge, %s opens with the first; a save moves the file with both to the trash",
	async (_, name, stored, format) => {
		const lines: string[] = [];
		onTestFinished(listen(onConsoleLineObservable, ({ text }) => void lines.push(text)));
		const text = '{\n<<<<<<< HEAD\n\t"title": "Mine"\n=======\n\t"title": "Theirs"\n>>>>>>> main\n}';
		await mkdir(dirname(inFolder(stored)), { recursive: true });
		await write(text, stored);
		let edited: PlainRecord = {};
		// A GUI's content is the record itself; that of a folder has it under the file's name.
		const getRecord = () => (stored === name ? edited : edited["config.json"]);
		const file = new AssetFile<PlainRecord>({
			path: inFolder(name),
			format: format as AssetFormat<PlainRecord>,
			show: (content) => void (edited = content),
			collect: () => edited,
			savedNotice: "Saved",
		});
		await file.open();
		expect([file.problem, getRecord()]).toEqual([null, { title: "Mine" }]);
		expect(lines).toEqual([expect.stringContaining("two versions")]);
		getRecord()["title"] = "Start";
		expect(await file.save()).toBe(true);
		expect(await read(stored)).toEqual({ title: "Start" });
		expect(await readFile(inFolder(`trash/${basename(stored)}`), "utf8")).toBe(text);
	},
);

test("a menu that a pull has renamed while it was edited is saved under its new name", async () => {
	await mkdir(inFolder("assets"));
	const menu = await open({ title: "Start", image: "a.png" }, { name: "assets/menu.gui" });
	projectConfiguration.path = inFolder("project.kvleditor");
	gitIn(folder, "init", "-q");
	gitIn(folder, "add", "assets");
	gitIn(folder, "commit", "-q", "-m", "A menu");
	menu.edited["title"] = "Begin";
	// The rename happens only in git and on the disk, and no watcher tells of it. The save has to
	// find the new path in the history, or it would write `menu.gui` again.
	gitIn(folder, "mv", "assets/menu.gui", "assets/main-menu.gui");
	gitIn(folder, "commit", "-q", "-m", "A better name");
	expect(await menu.file.save()).toBe(true);
	expect(await readdir(inFolder("assets"))).toEqual(["main-menu.gui"]);
	expect((await read("assets/main-menu.gui")).title).toBe("Begin");
	expect(notices).toEqual(["GUI saved"]);
});

test("a menu that was copied by hand is one of its own from its first save on, and not when it is merely opened", async () => {
	projectConfiguration.path = inFolder("project.kvleditor");
	await write({ uniqueId: 7, title: "Original" }, "title.gui");
	await new Promise((resolve) => setTimeout(resolve, 20)); // files know when they were made in milliseconds
	const copy = await open({ uniqueId: 7, title: "Copy" }, { name: "a.gui" });
	expect(await read("a.gui")).toEqual({ uniqueId: 7, title: "Copy" });
	const numbers = new Set([7]);
	for (const title of ["Edited", "Edited again"]) {
		copy.edited["title"] = title;
		expect(await copy.file.save()).toBe(true);
		expect(await read("a.gui")).toMatchObject({ title });
		numbers.add((await read("a.gui")).uniqueId);
	}
	// The set holds 7 and one new number: the first save gives the copy its own, and the second
	// keeps it. A new number at each save would make three, none at all would leave one.
	expect(numbers.size).toBe(2);
	expect(await read("title.gui")).toEqual({ uniqueId: 7, title: "Original" });
	expect(notices).toEqual(["GUI saved", "GUI saved"]);
});
