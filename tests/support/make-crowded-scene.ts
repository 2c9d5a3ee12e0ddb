import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { MeshBuilder, TransformNode } from "korvale";
import { saveScene } from "../../src/project/save/scene.ts";
import { createSceneEditor } from "./scene-editor.ts";

/** A project whose scene has this many nodes and few geometries, as scenes full of copies have: for measuring edits. */
export async function makeCrowdedScene(project: string, count: number): Promise<void> {
	const scenePath = join(project, "assets/crowded.scene");
	await mkdir(scenePath, { recursive: true });
	const settings = { plugins: [], packageManager: "npm", lastOpenedScene: "/assets/crowded.scene" };
	await writeFile(join(project, "project.kvleditor"), JSON.stringify(settings, null, 4));

	const { editor, scene, lines } = createSceneEditor();
	editor.layout.preview.camera!.position.set(0, 500, -2000);
	const box = MeshBuilder.CreateBox("Box", { size: 100 }, scene);
	for (let index = 1; index < count; index++) {
		const node = index % 3 === 0 ? new TransformNode(`Group ${index}`, scene) : box.createInstance(`Box ${index}`);
		node.position.set((index % 100) * 150, 0, Math.floor(index / 100) * 150);
		node.metadata = {};
	}
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}
