import { mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NullEngine, Scene, StandardMaterial } from "korvale";
import { afterEach, expect, test, vi } from "vitest";
import { files } from "../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { loadImportedMaterial } from "./load/material-asset.ts";
import { findStoredMaterials, refreshMaterialFiles } from "./material-files.ts";
import { readNumberedFile } from "./numbered-files.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "numbered-"));
projectConfiguration.path = join(folder, "project.kvleditor");
afterEach(() => void vi.restoreAllMocks());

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
	const records = await Promise.all(all.map((index) => readNumberedFile(toPath(index))));
	expect(new Set(records.map(({ alpha }) => alpha))).toEqual(new Set([0.25]));
	expect(list).not.toHaveBeenCalled();

	await findStoredMaterials(folder, []);
	readMany.mockClear();
	write(7, 0.125);
	expect((await findStoredMaterials(folder, [])).get(1007)).toMatchObject({ alpha: 0.125 });
	expect(readMany.mock.calls.flat(2)).toEqual([toPath(7)]);
});

test("a save keeps what a colleague has written, though the file has the same size and date as before", async () => {
	const { editor, scene } = createSceneEditor();
	write(1, 0.5);
	const material = (await loadImportedMaterial(scene, toPath(1)))!;
	await findStoredMaterials(folder, []);
	const { atime, mtime } = statSync(toPath(1));
	write(1, 0.7);
	utimesSync(toPath(1), atime, mtime);
	material.backFaceCulling = false;
	expect(await refreshMaterialFiles(editor, scene, folder)).toBe(true);
	expect(await readNumberedFile(toPath(1))).toMatchObject({ alpha: 0.7, backFaceCulling: false });
	rmSync(folder, { recursive: true });
});
