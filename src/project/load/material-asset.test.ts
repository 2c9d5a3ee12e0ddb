import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NullEngine, type PBRMaterial, Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { refreshMaterialFiles } from "../material-files.ts";
import { loadImportedMaterial } from "./material-asset.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "materials-"));
projectConfiguration.path = join(folder, "project.kvleditor");
const scene = new Scene(new NullEngine());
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

test.each(["{", "[]", "7", '{ "customType": "KORVALE.Unheard" }'])("a file that holds %s is named, and leaves nothing", async (text) => {
	const count = scene.materials.length;
	await expect(load(text)).rejects.toThrow('"it.material" is not a valid material');
	expect(scene.materials).toHaveLength(count);
});

test("a file that was copied by hand is a material of its own once it is used, also if the first one was saved meanwhile", async () => {
	const paths = ["assets/wood.material", "assets/copy of wood.material"].map((name) => join(folder, name));
	const [original, copy] = paths as [string, string];
	mkdirSync(join(folder, "assets"));
	const record = { customType: "KORVALE.StandardMaterial", name: "Wood", uniqueId: 123_456 };
	writeFileSync(original, JSON.stringify(record));
	const wood = await loadImportedMaterial(scene, original);
	await new Promise((resolve) => setTimeout(resolve, 20));
	copyFileSync(original, copy);
	await new Promise((resolve) => setTimeout(resolve, 20));
	wood!.alpha = 0.5;
	expect(await refreshMaterialFiles(createSceneEditor().editor, scene, folder)).toBe(true);
	const other = await loadImportedMaterial(scene, copy);
	expect(other).not.toBe(wood);
	expect([wood!.uniqueId, other!.alpha]).toEqual([123_456, 1]);
	const stored = paths.map((path) => JSON.parse(readFileSync(path, "utf8")));
	expect(stored).toMatchObject([{ uniqueId: 123_456, alpha: 0.5 }, { uniqueId: other!.uniqueId }]);
	expect(await loadImportedMaterial(scene, copy)).toBe(other);
});
