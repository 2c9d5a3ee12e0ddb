/*
 * Builds a scene in memory, then has `saveScene` write it into a project folder beside the
 * settings file that names it as the last opened one. A single box mesh supplies the geometry that
 * its instances share, and every third node is a bare transform. When the save reports failure,
 * the lines gathered by the scene editor become the error's message.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { MeshBuilder, ParticleSystem, Sprite, TransformNode } from "korvale";
import { SpriteManagerNode } from "../../src/kinds/sprites/sprite-manager-node.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { images } from "./file-shell.ts";
import { createSceneEditor } from "./scene-editor.ts";

/** A project whose scene has this many nodes and few geometries, as scenes full of copies have, a particle system and 1,000 sprites: for measuring edits. */
export async function makeCrowdedScene(project: string, count: number): Promise<void> {
	const scenePath = join(project, "assets/crowded.scene");
	await mkdir(scenePath, { recursive: true });
	const settings = { plugins: [], packageManager: "npm", lastOpenedScene: "/assets/crowded.scene" };
	await writeFile(join(project, "project.kvleditor"), JSON.stringify(settings, null, 4));

	const { editor, scene, lines } = createSceneEditor();
	editor.layout.preview.camera!.position.set(0, 500, -2000);
	const box = MeshBuilder.CreateBox("Box", { size: 100 }, scene);
	// Starts at 1 because the box itself counts as the first node: a count of 5 gives Box, Box 1,
	// Box 2, Group 3 and Box 4.
	for (let index = 1; index < count; index++) {
		const node = index % 3 === 0 ? new TransformNode(`Group ${index}`, scene) : box.createInstance(`Box ${index}`);
		// Rows of 100 nodes, 150 apart, so that boxes of 100 don't touch: index 250 lands at x
		// 7500 and z 300.
		node.position.set((index % 100) * 150, 0, Math.floor(index / 100) * 150);
		node.metadata = {};
	}
	const smoke = new ParticleSystem("Smoke", 100, scene);
	smoke.emitter = box;
	const birds = new SpriteManagerNode("Birds", scene);
	birds.buildFromImageAbsolutePath("assets/birds.png");
	await writeFile(join(project, "assets/birds.png"), await images.png(new Uint8Array([130, 90, 50, 255]), 1, 1, 4));
	for (let index = 0; index < 1000; index++) {
		new Sprite(`Bird ${index}`, birds.spriteManager!).position.set(index * 15, 300, 0);
	}
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}
