/*
 * Checks how material files and the materials of a scene stay matched by the number that both
 * carry: on loading, copying, moving and saving. The tests work on real files in a temporary
 * folder and share one scene, so materials of earlier tests are still there in later ones. Each
 * test therefore uses numbers or names of its own. They also build on each other's folders, so
 * their order counts.
 */
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NullEngine, type PBRMaterial, Scene, StandardMaterial } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { describeNewLooks, findMaterialFile, findStoredMaterials, refreshMaterialFiles } from "../material-files.ts";
import { recordMoves } from "../moves/asset-moves.ts";
import { getSceneFiles } from "../scene-files.ts";
import { loadImportedMaterial } from "./material-asset.ts";

// Vitest lifts this above the imports, so the modules under test get the file shell as well.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "materials-"));
// The loader answers null while no project is open, so this comes before the first load.
projectConfiguration.path = join(folder, "project.kvleditor");
const scene = new Scene(new NullEngine());
/**
 * Writes to the same path each time, so what is found again is found by the number in the text,
 * not by a new file name.
 */
const load = (text: string) => {
	writeFileSync(join(folder, "it.material"), text);
	return loadImportedMaterial(scene, join(folder, "it.material"));
};

test("all that wear a material file share one material", async () => {
	const text = JSON.stringify({ customType: "KORVALE.PBRMaterial", name: "Wood", uniqueId: 987_654 });
	const wood = await load(text);
	expect([wood?.getClassName(), wood?.name, wood?.uniqueId]).toEqual(["PBRMaterial", "Wood", 987_654]);
	expect(await load(text)).toBe(wood);
	// As many as once the scene is opened again.
	expect((wood as PBRMaterial).maxSimultaneousLights).toBe(8);
});

// The first isn't JSON, the next two are JSON without a record, and the last is a record of an
// unknown class. All must end in the same message.
test.each(["{", "[]", "7", '{ "customType": "KORVALE.Unheard" }'])("a file that holds %s is named, and leaves nothing", async (text) => {
	const count = scene.materials.length;
	await expect(load(text)).rejects.toThrow('"it.material" is not a valid material');
	expect(scene.materials).toHaveLength(count);
});

test("a file that was copied by hand is a material of its own once it is used, also if the first one was saved meanwhile", async () => {
	const paths = ["assets/wood.material", "assets/copy of wood.material"].map((name) => join(folder, name));
	const [original, copy] = paths as [string, string];
	// The tests below write into this folder, too, and don't create it themselves.
	mkdirSync(join(folder, "assets"));
	const record = { customType: "KORVALE.StandardMaterial", name: "Wood", uniqueId: 123_456 };
	writeFileSync(original, JSON.stringify(record));
	const wood = await loadImportedMaterial(scene, original);
	// The pauses give the original, its copy and the later save distinct file times. After the
	// save, the original is the younger file, so its time alone would wrongly make it look like
	// the copy.
	await new Promise((resolve) => setTimeout(resolve, 20));
	copyFileSync(original, copy);
	await new Promise((resolve) => setTimeout(resolve, 20));
	// Only the original gets this value. The copy was made before, so its material must still have
	// the default of 1.
	wood!.alpha = 0.5;
	expect(await refreshMaterialFiles(createSceneEditor().editor, scene, folder)).toBe(true);
	const other = await loadImportedMaterial(scene, copy);
	expect(other).not.toBe(wood);
	expect([wood!.uniqueId, other!.alpha]).toEqual([123_456, 1]);
	const stored = paths.map((path) => JSON.parse(readFileSync(path, "utf8")));
	// The copy's file must hold the new number as well. With 123456 still in it, the next load
	// would find the first material instead.
	expect(stored).toMatchObject([{ uniqueId: 123_456, alpha: 0.5 }, { uniqueId: other!.uniqueId }]);
	expect(await loadImportedMaterial(scene, copy)).toBe(other);
});

test("a backup never takes the place of the file from which it was copied, though that is written anew later", async () => {
	const [original, backup] = ["assets/lava.material", "assets/a.material"].map((name) => join(folder, name)) as [string, string];
	// Removing the file first makes the second write create a new file, younger than the backup,
	// instead of changing the old one.
	const write = (alpha: number) => {
		rmSync(original, { force: true });
		writeFileSync(original, JSON.stringify({ customType: "KORVALE.StandardMaterial", uniqueId: 4711, alpha }));
	};
	write(0.1);
	// At this point only lava.material holds number 4711. The backup, which also comes first by
	// name, appears after this read.
	await findStoredMaterials(folder, []);
	copyFileSync(original, backup);
	await new Promise((resolve) => setTimeout(resolve, 20));
	write(0.2);
	expect((await findStoredMaterials(folder, [])).get(4711)).toMatchObject({ alpha: 0.2 });
	expect(await findMaterialFile(folder, 4711)).toBe(original);

	const renamed = join(folder, "assets/magma.material");
	// The renamed file is made by copying, so it is younger than the backup, and the old path is
	// gone. The recorded move is what tells that it continues the original.
	await recordMoves(folder, new Map([["assets/lava.material", "assets/magma.material"]]), async () => {
		copyFileSync(original, renamed);
		rmSync(original);
		return [];
	});
	expect(await findMaterialFile(folder, 4711)).toBe(renamed);
});

test("a file that others have made of a material, and changed, isn't overwritten by a scene that still knows the former look", async () => {
	const material = new StandardMaterial("Wall", scene);
	const ours = material.serialize();
	// Both sides start from the same look, as if the scene had last seen the file like this. The
	// file written next differs from it only in its color.
	getSceneFiles(scene).assetCopies.set(material.uniqueId, { ours, stored: ours });
	const path = join(folder, "assets/wall.material");
	writeFileSync(path, JSON.stringify({ ...ours, diffuseColor: [1, 0, 0] }));
	const { editor } = createSceneEditor();
	expect(await refreshMaterialFiles(editor, scene, folder)).toBe(true);
	expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ diffuseColor: [1, 0, 0], alpha: 1 });
	// Now both sides have changed: the file its color, the scene its alpha. The save must merge
	// them by property, so the file ends with the red and 0.5.
	material.alpha = 0.5;
	expect(await refreshMaterialFiles(editor, scene, folder)).toBe(true);
	expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ diffuseColor: [1, 0, 0], alpha: 0.5 });
});

test("a save says once which other scenes get a new look", async () => {
	const path = join(folder, "assets/grass.material");
	writeFileSync(path, JSON.stringify({ customType: "KORVALE.StandardMaterial", name: "Grass", uniqueId: 815 }));
	const grass = (await loadImportedMaterial(scene, path))!;
	const save = async (alpha: number) => {
		grass.alpha = alpha;
		await refreshMaterialFiles(createSceneEditor().editor, scene, folder);
		return describeNewLooks(scene, folder);
	};
	// Earlier tests saved materials of the same scene, and their looks must not get into this
	// message.
	getSceneFiles(scene).newLooks.clear();
	mkdirSync(join(folder, "assets/summer.scene"));
	expect(await save(0.5)).toBeUndefined();
	// With summer.scene alone there was nothing to tell. The second scene brings the message, and
	// the third save is silent because this material was already mentioned.
	mkdirSync(join(folder, "assets/winter.scene"));
	expect(await save(0.6)).toBe('"grass.material" has its new look in all scenes that wear it.');
	expect(await save(0.7)).toBeUndefined();
});
