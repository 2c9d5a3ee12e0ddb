/*
 * Writes a project file, fills a scene in memory with animated boxes and saves it through the
 * editor's own code, so that the files look as a real save leaves them. The project file names the
 * scene as the last one opened.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Animation, MeshBuilder } from "korvale";
import { saveScene } from "../../src/project/save/scene.ts";
import { createSceneEditor } from "./scene-editor.ts";

const properties = ["position.x", "position.y", "position.z", "rotation.x", "rotation.y", "rotation.z", "visibility"];

/** A project whose scene has a box for each name, with as many tracks and keys on each as it says. Keys are 10 frames apart. */
export async function makeAnimatedScene(project: string, boxes: Record<string, { tracks: number; keys: number }>): Promise<void> {
	const scenePath = join(project, "assets/animated.scene");
	await mkdir(scenePath, { recursive: true });
	const settings = { plugins: [], packageManager: "npm", lastOpenedScene: "/assets/animated.scene" };
	await writeFile(join(project, "project.kvleditor"), JSON.stringify(settings, null, 4));

	const { editor, scene, lines } = createSceneEditor();
	for (const [name, { tracks, keys }] of Object.entries(boxes)) {
		const box = MeshBuilder.CreateBox(name, { size: 100 }, scene);
		box.metadata = { type: "Box", width: 100, depth: 100, height: 100, sideOrientation: 0 };
		box.animations = Array.from({ length: tracks }, (_, index) => {
			// Properties repeat after the seventh: the eighth track moves position.x again.
			const property = properties[index % properties.length]!;
			const track = new Animation(property, property, 60, Animation.ANIMATIONTYPE_FLOAT, Animation.ANIMATIONLOOPMODE_RELATIVE);
			// Values climb from 0 to 0.9 in steps of 0.1 and begin anew at the eleventh key, which
			// stands at frame 100. Without keys the track stays empty.
			track.setKeys(Array.from({ length: keys }, (_, key) => ({ frame: 10 * key, value: (key % 10) / 10 })));
			return track;
		});
	}
	// A failed save is told by the answer, so what the editor has logged becomes the error's
	// message.
	if (!(await saveScene(editor, project, scenePath))) {
		throw new Error(lines.join("\n"));
	}
}
