/*
 * Builds on the project of `makeLargeScene` and adds a second, small scene that links to the large
 * one. The shared material is taken out of the linked content, written to a file and loaded again
 * for the box, so each step needs the one before it. The settings come last.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { HemisphericLight, MeshBuilder, Vector3 } from "korvale";
import { loadImportedMaterial } from "../../src/project/load/material-asset.ts";
import { createSceneLink } from "../../src/project/load/scene-link.ts";
import { toMaterialText } from "../../src/project/material-files.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { giveNewIds } from "../../src/tools/new-ids.ts";
import { projectConfiguration } from "../../src/tools/project-configuration.ts";
import { makeLargeScene } from "./make-large-scene.ts";
import { createSceneEditor } from "./scene-editor.ts";

/** A project that opens with one box beside a link to this many meshes. The box has the material of most of them. */
export async function makeLinkingScene(project: string, count: number): Promise<void> {
	await makeLargeScene(project, count);
	projectConfiguration.path = join(project, "project.kvleditor");
	const scenePath = join(project, "assets/linking.scene");
	// Not recursive: `makeLargeScene` has already made the assets folder, and a linking scene left
	// from an earlier run makes this throw.
	await mkdir(scenePath);
	const { editor, scene, lines } = createSceneEditor();
	const link = await createSceneLink(editor, join(project, "assets/large.scene"));
	// Nine boxes of ten have this one: of indexes 0 to 9, only 0 gets a material of its own.
	const shared = link!.content!.materials.find(({ name }) => name === "Shared")!; // the project is open, and its boxes have it
	await writeFile(join(project, "assets/shared.material"), toMaterialText(shared));
	const box = giveNewIds(MeshBuilder.CreateBox("Own box", { size: 100 }, scene));
	box.position.y = 300;
	box.material = await loadImportedMaterial(scene, join(project, "assets/shared.material"));
	giveNewIds(new HemisphericLight("Sky", Vector3.Up(), scene));
	editor.layout.preview.camera!.position.set(0, 3000, -9000);
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
	const settings = { plugins: [], packageManager: "npm", lastOpenedScene: "/assets/linking.scene" };
	// Replaces the settings that `makeLargeScene` wrote, which would open the large scene instead.
	await writeFile(projectConfiguration.path, JSON.stringify(settings, null, 4));
}
