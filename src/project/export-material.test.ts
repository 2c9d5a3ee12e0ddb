/*
 * Checks what exportMaterial leaves on disk and in the scene when a material gets a second file, a
 * copied scene shares its number, or its file already holds another material. The tests run
 * against real files in a temporary folder, while the shell's page module is replaced by a support
 * module. All of them share one folder and one scene, so each case uses file names of its own. A
 * case exports with prepared answers to the two questions, then reads the JSON back or looks at
 * what the meshes wear.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Material, MeshBuilder, NullEngine, PBRMaterial, Scene, StandardMaterial } from "korvale";
import { afterAll, expect, test, vi } from "vitest";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { exportMaterial } from "./export-material.ts";
import { loadImportedMaterial } from "./load/material-asset.ts";
import { refreshMaterialFiles } from "./material-files.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const folder = mkdtempSync(join(tmpdir(), "export-"));
projectConfiguration.path = join(folder, "project.kvleditor");
mkdirSync(join(folder, "assets"));
afterAll(() => rmSync(folder, { recursive: true }));

const scene = new Scene(new NullEngine());
const inAssets = (name: string) => join(folder, "assets", name);
const read = (name: string) => JSON.parse(readFileSync(inAssets(name), "utf8"));
const refuse = async () => false;
const save = () => refreshMaterialFiles(createSceneEditor().editor, scene, folder);

test.each([
	{ isGoingOn: true, looks: [1, 0.2, 0.3] },
	{ isGoingOn: false, looks: [0.3, 0.2, 0.2] },
])("of two versions of a material, the one that the user chooses follows the scene: $looks", async ({ isGoingOn, looks }) => {
	// The flag is part of the names since both cases write to the same folder.
	const names = ["v1", "v2", "v3"].map((name) => `${name}-${isGoingOn}.material`) as [string, string, string];
	const [v1, v2, v3] = names;
	const material = new StandardMaterial("Paint", scene);
	const ask = vi.fn(async () => isGoingOn);
	const write = (name: string) => exportMaterial(material, inAssets(name), folder, null, { askToGoOn: ask, askToReplace: refuse });
	await write(v1);
	// The material has not changed since the first write, so isEditedMaterial ends the matter
	// before the question.
	await write(v3); // a mere copy
	expect(ask).not.toHaveBeenCalled();
	material.alpha = 0.2;
	await write(v2);
	expect(ask).toHaveBeenCalledExactlyOnceWith(inAssets(v1));
	const box = MeshBuilder.CreateBox("box", {}, scene);
	// The chosen file carries the number of the scene's material, so loading it gives that very
	// object and no second one.
	box.material = await loadImportedMaterial(scene, inAssets(isGoingOn ? v2 : v1));
	expect(box.material).toBe(material);
	material.alpha = 0.3;
	if (isGoingOn) {
		// Over a file that something wears here.
		box.material = await loadImportedMaterial(scene, inAssets(v3));
		// The third file has a number of its own, so the box now wears a separate material, which
		// goOnWith must find and replace.
		expect(box.material).not.toBe(material);
		await write(v3);
		expect(box.material).toBe(material);
	}
	await save();
	// Only the followed file gets the last alpha of 0.3. After a yes, the first keeps 1 and the
	// second 0.2; after a no, the save goes to the first, and the second stays at 0.2.
	expect([v1, v2, isGoingOn ? v3 : v2].map((name) => read(name).alpha)).toEqual(looks);
});

test("a material that a copied scene has, too, gets a number of its own with its file", async () => {
	const material = new StandardMaterial("Grass", scene);
	const { id, uniqueId } = material;
	mkdirSync(inAssets("copy.scene/meshes"), { recursive: true });
	// This text contains the material's number, which is what the export searches for in the mesh
	// files of other scenes.
	writeFileSync(inAssets("copy.scene/meshes/ground.json"), JSON.stringify({ materials: [material.serialize()] }));
	const write = () =>
		exportMaterial(material, inAssets("grass.material"), folder, inAssets("main.scene"), { askToGoOn: refuse, askToReplace: refuse });
	await write();
	expect([material.id, read("grass.material").uniqueId]).toEqual([id, material.uniqueId]);
	expect(material.uniqueId).not.toBe(uniqueId);
	const own = material.uniqueId;
	// The file exists now and holds the same number, so a second write must not hand out another.
	await write();
	expect(material.uniqueId).toBe(own);
});

test.each([true, false])(
	"a better brick takes the place of the former one wherever that is worn, if the user says so (%s)",
	async (isWanted) => {
		const name = `brick-${isWanted}.material`;
		const write = (material: Material) =>
			exportMaterial(material, inAssets(name), folder, null, { askToGoOn: refuse, askToReplace: async () => isWanted });
		const old = new StandardMaterial("Brick", scene);
		const { uniqueId } = old;
		await write(old);
		const wall = MeshBuilder.CreateBox("wall", {}, scene);
		wall.material = old;
		const better = new PBRMaterial("Better brick", scene);
		await write(better);
		expect(wall.material).toBe(isWanted ? better : old);
		// After a yes, the file keeps the former number, by which other scenes find it. After a
		// no, the file takes the new material's number instead.
		expect(read(name)).toMatchObject({ name: "Better brick", uniqueId: isWanted ? uniqueId : better.uniqueId });
		better.alpha = 0.4;
		await save();
		expect(read(name).alpha).toBe(0.4);
	},
);
