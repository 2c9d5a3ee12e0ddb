import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { MeshBuilder, PBRMaterial, PointLight, Vector3 } from "korvale";
import { saveScene } from "../../src/project/save/scene.ts";
import { createSceneEditor } from "./scene-editor.ts";

/**
 * A project whose scene has this many meshes, each with geometry of its own and one in ten with its own material. Its lamps hang over
 * them in view, and are drawn together. Their icons leave the first rows free.
 */
export async function makeLargeScene(project: string, count: number, lamps = 0): Promise<void> {
	const scenePath = join(project, "assets/large.scene");
	await mkdir(scenePath, { recursive: true });
	const settings = { plugins: [], packageManager: "npm", lastOpenedScene: "/assets/large.scene" };
	await writeFile(join(project, "project.kvleditor"), JSON.stringify(settings, null, 4));

	const { editor, scene, lines } = createSceneEditor();
	editor.layout.preview.camera!.position.set(0, 3000, -9000);
	const shared = new PBRMaterial("Shared", scene);
	for (let index = 0; index < count; index++) {
		const mesh = MeshBuilder.CreateBox(`Box ${index}`, { size: 100 }, scene);
		mesh.position.set((index % 100) * 150, 0, Math.floor(index / 100) * 150);
		mesh.material = index % 10 === 0 ? new PBRMaterial(`Material ${index}`, scene) : shared;
		mesh.metadata = { type: "Box", width: 100, depth: 100, height: 100, sideOrientation: 0 };
	}
	for (let index = 0; index < lamps; index++) {
		const lamp = new PointLight(`Lamp ${index}`, new Vector3((index % 20) * 750, 200, 1500 + Math.floor(index / 20) * 600), scene);
		lamp.range = 400;
		editor.layout.preview.clusteredLightContainer!.addLight(lamp);
	}
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}
