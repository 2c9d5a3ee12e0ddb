/*
 * Runs the project's own functions for loading, linking, saving and packing, each on an editor
 * made for the purpose. The editor from openScene goes to linkScene and save, and to end when it
 * is done with; pack makes its own.
 */
import type { PackOptions } from "korvale-editor-cli";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { loadScene } from "../../src/project/load/scene.ts";
import { createSceneLink } from "../../src/project/load/scene-link.ts";
import { packProject } from "../../src/project/pack/pack.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { projectConfiguration } from "../../src/tools/project-configuration.ts";
import { createSceneEditor } from "./scene-editor.ts";

// What bench/projects.bench.mjs measures, in Node.

export async function openScene(project: string, scenePath: string): Promise<EditorWindow> {
	// One path for the whole process, set before the scene loads: two projects can't be worked on
	// at the same time.
	projectConfiguration.path = `${project}/project.kvleditor`;
	const { editor } = createSceneEditor();
	await loadScene(editor, project, scenePath);
	return editor;
}

export async function linkScene(editor: EditorWindow, linkedPath: string, times: number): Promise<void> {
	// One after the other, so that no link begins before the former one is complete.
	for (let time = 0; time < times; time++) {
		await createSceneLink(editor, linkedPath);
	}
}

export const save = saveScene;

export function end({ layout }: EditorWindow): void {
	layout.preview.engine?.dispose();
}

export async function pack(project: string, options: PackOptions = {}): Promise<void> {
	projectConfiguration.path = `${project}/project.kvleditor`;
	const { editor } = createSceneEditor({ projectPath: projectConfiguration.path });
	const failures = await packProject(editor, project, options);
	// Failures come back as a list; the first becomes the error.
	if (failures.length > 0) {
		throw new Error(failures[0]);
	}
}
