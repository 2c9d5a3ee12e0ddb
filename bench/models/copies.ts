/*
 * Times how long a scene of a hundred copies takes to be saved into a project and opened again.
 * The scene is built before the clock starts, then saved from one editor and loaded into a second,
 * empty one, so nothing already in memory can stand in for the files.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { MeshBuilder } from "korvale";
import { loadScene } from "../../src/project/load/scene.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";

/** Milliseconds until a hundred copies of an object with 20,000 vertices are saved for the first time, and opened again. */
export async function saveAndOpenCopies(project: string, uvMaps: number): Promise<number> {
	const scenePath = join(project, `assets/${uvMaps} maps.scene`);
	await mkdir(scenePath, { recursive: true });
	const { editor, scene, lines } = createSceneEditor();
	const hill = MeshBuilder.CreateGround("hill", { subdivisions: 140 }, scene);
	// The first map is called "uv" and the others "uv2", "uv3" and so on, all with the same
	// coordinates.
	for (let map = 2; map <= uvMaps; map++) {
		hill.setVerticesData(`uv${map}`, hill.getVerticesData("uv")!);
	}
	// 99 clones and the original make the hundred that is checked below.
	for (let copy = 1; copy < 100; copy++) {
		hill.clone(`hill ${copy}`);
	}
	const start = performance.now();
	const isSaved = await saveScene(editor, project, scenePath);
	const opened = createSceneEditor();
	await loadScene(opened.editor, project, scenePath);
	const time = performance.now() - start;
	// A failed save or a missing mesh would look like a quick run, so it throws with what both
	// editors logged.
	if (!isSaved || opened.scene.meshes.length !== 100) {
		throw new Error([...lines, ...opened.lines].join("\n"));
	}
	return time;
}
