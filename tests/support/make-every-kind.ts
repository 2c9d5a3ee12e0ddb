/*
 * Replaces the given folder with a fresh project: settings, a package file, a small picture and
 * one saved scene. `buildEveryKind` fills the scene, and gets the container for clustered lights
 * separately because that belongs to the editor's preview. A failed save throws with the lines the
 * scene editor gathered.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { saveScene } from "../../src/project/save/scene.ts";
import { buildEveryKind } from "./every-kind.ts";
import { images } from "./file-shell.ts";
import { createSceneEditor } from "./scene-editor.ts";

/** A project with one scene that holds every kind of object. */
export async function makeEveryKind(folder: string): Promise<void> {
	const project = resolve(folder);
	const scenePath = join(project, "assets/main.scene");
	// Deletes whatever the folder held, so pass one that may be lost. With `force`, a folder that
	// doesn't exist yet is no error.
	await rm(project, { recursive: true, force: true });
	await mkdir(scenePath, { recursive: true });

	const settings = { plugins: [], version: "5.5.3", packageManager: "npm", lastOpenedScene: "/assets/main.scene" };
	await writeFile(join(project, "project.kvleditor"), JSON.stringify(settings, null, 4));
	await writeFile(join(project, "package.json"), `${JSON.stringify({ name: "every-kind", private: true }, null, "\t")}\n`);
	await writeFile(join(project, "assets/wood.png"), await images.png(new Uint8Array([130, 90, 50, 255]), 1, 1, 4));

	const { editor, scene, lines } = createSceneEditor();
	editor.layout.preview.camera!.position.set(300, 400, -900);
	// The position scaled by 0 is the point (0, 0, 0), at which the camera then looks.
	editor.layout.preview.camera!.setTarget(editor.layout.preview.camera!.position.scale(0));
	await buildEveryKind(scene, editor.layout.preview.clusteredLightContainer!);
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}
