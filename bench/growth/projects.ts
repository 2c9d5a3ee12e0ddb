/*
 * Makes projects on disk for measuring and saves opened ones with the editor's own code, in a
 * process that has no page. The makers write a scene or loose materials into a project's assets
 * folder, and save stores a scene and exports its game. What they share is the process itself:
 * trust replaces its localStorage, so it has to run before a project is opened that should count
 * as trusted.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Animation, AnimationGroup, StandardMaterial, TransformNode } from "korvale";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { exportProject } from "../../src/project/export/export.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { trustedKey } from "../../src/tools/local-keys.ts";
import { createSceneEditor } from "../../tests/support/scene-editor.ts";

export { end, openScene } from "../../tests/support/linked-and-packed.ts";
export { makeLargeScene } from "../../tests/support/make-large-scene.ts";

/** Git is only asked in trusted projects. */
export function trust(projects: string[]): void {
	// Other keys give null, as an empty storage would, and whatever is written is dropped.
	const getItem = (key: string) => (key === trustedKey ? JSON.stringify(projects) : null);
	Object.assign(globalThis, { localStorage: { getItem, setItem() {} } });
}

/** Each has 240 parts, and 20 clips that move 20 of them. */
export async function makeFigures(project: string, count: number): Promise<void> {
	const scenePath = join(project, "assets/large.scene");
	await mkdir(scenePath, { recursive: true });
	const { editor, scene } = createSceneEditor();
	for (let figure = 0; figure < count; figure++) {
		const parts = Array.from({ length: 240 }, (_, index) => new TransformNode(`part ${index}`, scene));
		// The first part is the root of a figure, with the other 239 directly below it.
		for (const part of parts.slice(1)) {
			part.parent = parts[0]!;
		}
		for (let clip = 0; clip < 20; clip++) {
			const group = new AnimationGroup(`clip ${clip}`, scene);
			// The root is among the 20 moved parts. A figure thus has 20 × 20 = 400 animations,
			// and 50 figures have 20,000.
			for (const part of parts.slice(0, 20)) {
				const animation = new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
				// Three keys over one second at 60 frames: 0 at frame 0, 0.5 at 30 and 1 at 60.
				animation.setKeys([0, 30, 60].map((frame) => ({ frame, value: frame / 60 })));
				group.addTargetedAnimation(animation, part);
			}
		}
	}
	await saveScene(editor, project, scenePath);
}

export async function makeMaterials(project: string, count: number): Promise<void> {
	// One material is serialized and its record written many times, which spares making thousands
	// in a scene. The ids must differ, or the files would stand for the same material.
	const record = new StandardMaterial("material", createSceneEditor().scene).serialize();
	const folder = join(project, "assets/materials");
	await mkdir(folder, { recursive: true });
	const write = (index: number) =>
		writeFile(join(folder, `${index}.material`), JSON.stringify({ ...record, id: `m${index}`, uniqueId: 10 ** 9 + index }, null, "\t"));
	await Promise.all(Array.from({ length: count }, (_, index) => write(index)));
}

/** With what follows each save: the game of the scene. */
export async function save(editor: EditorWindow, project: string, scenePath: string): Promise<void> {
	await saveScene(editor, project, scenePath);
	// The export gets no paths as arguments, so the editor has to know its project and its scene
	// beforehand. projectPath is the project's file, not its folder.
	Object.assign(editor.state, { projectPath: `${project}/project.kvleditor`, lastOpenedScenePath: scenePath });
	editor.layout.preview.loadedScenePath = scenePath;
	// An export that fails without throwing would pass for a very fast save, so it becomes an
	// error here.
	if (!(await exportProject(editor, { sceneOnly: true, noDialog: true, noProgress: true }))) {
		throw new Error("The scene was not exported.");
	}
}
