import { mkdir, rm, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { Vector3 } from "korvale";
import { addHemisphericLight } from "../../src/kinds/light.ts";
import { createNewSceneDefaultNodes } from "../../src/project/load/default-nodes.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { createSceneEditor } from "./scene-editor.ts";

/** The scene with which every new project begins: what a new scene has, and a script that turns the box. */
export async function makeTemplateScene(folder: string): Promise<void> {
	const project = resolve(folder);
	const scenePath = join(project, "assets/example.scene");
	await rm(scenePath, { recursive: true, force: true });
	await mkdir(scenePath, { recursive: true });
	const settings = { plugins: [], version: "5.5.3", packageManager: "npm", lastOpenedScene: "/assets/example.scene" };
	await writeFile(join(project, "project.kvleditor"), `${JSON.stringify(settings, null, "\t")}\n`);

	const { editor, scene, lines } = createSceneEditor();
	const camera = editor.layout.preview.camera!;
	camera.position.set(500, 300, -700);
	camera.setTarget(new Vector3(0, 50, 0));
	createNewSceneDefaultNodes(editor);
	// What the sun doesn't reach is not black.
	const sky = addHemisphericLight(editor);
	sky.name = "sky";
	sky.intensity = 0.3;
	scene.getLightByName("sun")!.intensity = 0.7;
	// Every player has to draw them, on whatever he has.
	for (const generator of scene.lights.flatMap((light) => light.getShadowGenerator() ?? [])) {
		generator.getShadowMap()!.resize(2048);
	}
	const box = scene.getMeshByName("box")!;
	box.metadata = { ...box.metadata, scripts: [{ key: "scripts/turn.ts", enabled: true }] };
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}
