/*
 * Runs the search, load and save of numbered materials on real files in a temporary folder, with a
 * support module in place of the desktop shell. Tests let a search remember files, change these
 * behind its back and expect the next read or save to go by what is on the disk. Files and
 * remembered readings outlast a test, so the later ones each use numbers that no other of them
 * touches.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NullEngine, Scene, StandardMaterial } from "korvale";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import { files } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { adoptCopies } from "./load/adopt-copies.ts";
import { loadImportedMaterial } from "./load/material-asset.ts";
import { findStoredMaterials, refreshMaterialFiles } from "./material-files.ts";
import { readNumberedFile } from "./numbered-files.ts";
import { reloadChangedAssets } from "./reload/changed-assets.ts";

// The same module as `files` above, so that spies on it also see the calls of the project's code.
vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "numbered-"));
projectConfiguration.path = join(folder, "project.kvleditor");
afterEach(() => void vi.restoreAllMocks());
afterAll(() => rmSync(folder, { recursive: true }));

const count = 100;
const toPath = (index: number) => join(folder, `${index}.material`);
const record = new StandardMaterial("material", new Scene(new NullEngine())).serialize();
function write(index: number, alpha: number) {
	writeFileSync(toPath(index), JSON.stringify({ ...record, uniqueId: 1000 + index, alpha }));
}

test("what has changed is read, and not all other files with it", async () => {
	const all = Array.from({ length: count }, (_, index) => index);
	for (const index of all) {
		write(index, 1);
	}
	expect((await findStoredMaterials(folder, [])).get(1007)).toMatchObject({ alpha: 1 });

	const readMany = vi.spyOn(files, "readMany");
	const list = vi.spyOn(files, "glob");
	for (const index of all) {
		write(index, 0.25);
	}
	// Each call reads its own file, so the new alpha arrives. The search above found each number
	// only once, which spares these calls a listing of all files.
	const records = await Promise.all(all.map((index) => readNumberedFile(toPath(index))));
	expect(new Set(records.map(({ alpha }) => alpha))).toEqual(new Set([0.25]));
	expect(list).not.toHaveBeenCalled();

	await findStoredMaterials(folder, []);
	readMany.mockClear();
	write(7, 0.125);
	expect((await findStoredMaterials(folder, [])).get(1007)).toMatchObject({ alpha: 0.125 });
	expect(readMany.mock.calls.flat(2)).toEqual([toPath(7)]);

	// The note of the originals is read with `readJson`, but only if files share a number or those
	// that have one alone differ from the last search.
	const readNotes = vi.spyOn(files, "readJson");
	await findStoredMaterials(folder, []);
	expect(readNotes).not.toHaveBeenCalled();
});

test("a scene that has no material of a file doesn't look for changed ones", async () => {
	const { editor, scene } = createSceneEditor();
	const getTags = vi.spyOn(files, "getTags");
	await reloadChangedAssets(editor, folder);
	expect(getTags).not.toHaveBeenCalled();
	write(5, 1);
	const material = (await loadImportedMaterial(scene, toPath(5)))!;
	write(5, 0.5);
	await reloadChangedAssets(editor, folder);
	expect(material.alpha).toBe(0.5);
});

test("a save keeps what a colleague has written, though the file has the same size and date as before", async () => {
	const { editor, scene } = createSceneEditor();
	write(1, 0.5);
	const material = (await loadImportedMaterial(scene, toPath(1)))!;
	utimesSync(toPath(1), 1000, 1000);
	await findStoredMaterials(folder, []);
	// 0.5 and 0.7 are equally long, and the date is set back below: only reading the text again
	// shows the difference.
	write(1, 0.7);
	utimesSync(toPath(1), 1000, 1000);
	material.backFaceCulling = false;
	expect(await refreshMaterialFiles(editor, scene, folder)).toBe(true);
	expect(await readNumberedFile(toPath(1))).toMatchObject({ alpha: 0.7, backFaceCulling: false });
});

test("a material that another program has in use is read the next time", async () => {
	write(2, 0.5);
	// Fails once, for all requested files. A failed reading is kept without a tag, so the second
	// search reads the file again though nothing was written in between.
	vi.spyOn(files, "readMany").mockImplementationOnce(async (paths) => paths.map(() => new Error("EBUSY")));
	expect((await findStoredMaterials(folder, [])).has(1002)).toBe(false);
	expect((await findStoredMaterials(folder, [])).get(1002)).toMatchObject({ alpha: 0.5 });
});

test("an edit reaches its material, though two files of the same size and date have exchanged their names", async () => {
	const { editor, scene } = createSceneEditor();
	const read = (index: number) => JSON.parse(readFileSync(toPath(index), "utf8"));
	for (const index of [3, 4]) {
		write(index, 0.5);
		// Both numbers have four digits and the alpha is the same, so neither size nor date
		// reveals the exchange.
		utimesSync(toPath(index), 1000, 1000);
	}
	const material = (await loadImportedMaterial(scene, toPath(3)))!;
	await findStoredMaterials(folder, []);
	renameSync(toPath(3), join(folder, "other"));
	renameSync(toPath(4), toPath(3));
	renameSync(join(folder, "other"), toPath(4));
	material.alpha = 0.25;
	// The first save expects number 1003 in file 3 but finds 1004, so it fails and forgets all
	// readings. The second finds 1003 in file 4.
	expect(await refreshMaterialFiles(editor, scene, folder)).toBe(false);
	expect(await refreshMaterialFiles(editor, scene, folder)).toBe(true);
	expect([read(3), read(4)]).toMatchObject([
		{ uniqueId: 1004, alpha: 0.5 },
		{ uniqueId: 1003, alpha: 0.25 },
	]);
});

test("the material of a copied room is as its file has it by now", async () => {
	const room = join(folder, "room");
	const copy = join(folder, "copied room");
	mkdirSync(join(room, "room.scene"), { recursive: true });
	const path = join(copy, "wall.material");
	writeFileSync(join(room, "wall.material"), JSON.stringify({ ...record, uniqueId: 2000, alpha: 0.5 }));
	// Notes the wall in "room" as the original of number 2000 before there is a copy.
	await findStoredMaterials(folder, []);
	cpSync(room, copy, { recursive: true });
	utimesSync(path, 1000, 1000);
	// Remembers the copy with alpha 0.5. The edit below keeps its size and date, so its adoption
	// must not rely on this reading.
	await findStoredMaterials(folder, []);
	writeFileSync(path, readFileSync(path, "utf8").replace('"alpha":0.5', '"alpha":0.7'));
	utimesSync(path, 1000, 1000);
	await adoptCopies(folder, join(copy, "room.scene"));
	const adopted = JSON.parse(readFileSync(path, "utf8"));
	expect(adopted.alpha).toBe(0.7);
	expect(adopted.uniqueId).not.toBe(2000);
});
