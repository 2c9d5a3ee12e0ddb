import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { NullEngine, type PBRMaterial, Scene } from "korvale";
import { expect, test, vi } from "vitest";
import { projectConfiguration } from "../../tools/project-configuration.ts";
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
