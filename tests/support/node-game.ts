import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { FileReading, NullEngine, Scene } from "korvale";
import { getVisibleInInspector, loadScene, type VisibleInInspectorEntry } from "korvale-editor-tools";
import { expect } from "vitest";
import type { EditorWindow } from "../../src/editor/editor-window.ts";
import { exportProject } from "../../src/project/export/export.ts";
import { packProject } from "../../src/project/pack/pack.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { projectConfiguration } from "../../src/tools/project-configuration.ts";
import { createSceneEditor, type SceneEditor } from "./scene-editor.ts";
import { project, scenePath } from "./scene-folder.ts";

// Games without a browser: a scene is filled, made into a game and played. Tests that use this mock what scene-folder.ts says.

/** An editor on an empty scene of the test's project. */
export function openProject(): SceneEditor {
	projectConfiguration.path = join(project(), "project.kvleditor");
	return createSceneEditor({ projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });
}

/** By name of a script: what it shows in the inspector, as its decorators would tell. */
const shown = new Map<string, VisibleInInspectorEntry[]>();

/** Lets a script of this name run on an object. The game gets its module from the test, and shows these values. */
export async function attachScript(node: { metadata: unknown }, key: string, values: Record<string, { type: string; value: unknown }>) {
	const entries = Object.entries(values).map(([propertyKey, { type }]) => ({ propertyKey, configuration: { type } }));
	shown.set(key, entries as VisibleInInspectorEntry[]); // the tests know the types
	node.metadata = { ...(node.metadata as object), scripts: [{ _id: key, key, enabled: true, debugOnly: false, values }] };
	await mkdir(join(project(), "src"), { recursive: true });
	await writeFile(join(project(), "src", key), "// The test brings it.");
}

/** Writes the open scene for games, as that folder of the project, and none of the others. */
export async function exportGame(editor: EditorWindow, path = scenePath()): Promise<void> {
	editor.layout.preview.loadedScenePath = path;
	Object.assign(editor.state, { projectPath: projectConfiguration.path, lastOpenedScenePath: path });
	expect(await exportProject(editor, { sceneOnly: true, noDialog: true, noProgress: true })).toBe(true);
}

/** What players get of a scene that was written for games. */
export async function openGame(path = scenePath(), scripts: Record<string, unknown> = {}): Promise<Scene> {
	for (const [key, module] of Object.entries(scripts)) {
		const type = (module as { default?: object }).default;
		if (type && !getVisibleInInspector(type)) {
			Object.assign(type, { _VisibleInInspector: shown.get(key) });
		}
	}
	const readBefore = FileReading.read;
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const game = new Scene(new NullEngine());
	await loadScene(`${join(project(), "public/scene")}/`, `${basename(path, ".scene")}.korvale`, game, scripts);
	FileReading.read = readBefore;
	return game;
}

/**
 * Saves the scene, and plays it as both ways to a game make it: exported by the editor, and packed from the project's folders. Fails
 * when they don't write the same.
 */
export async function playBoth({ editor, lines }: SceneEditor, scripts: Record<string, unknown>, look: (game: Scene, way: string) => void) {
	expect(await saveScene(editor, project(), scenePath())).toBe(true);
	editor.layout.preview.loadedScenePath = scenePath();
	const ways = {
		exported: () => exportProject(editor, { noDialog: true, noProgress: true }),
		packed: async () => expect(await packProject(editor, project())).toEqual([]),
	};
	const written: unknown[] = [];
	for (const [way, make] of Object.entries(ways)) {
		await rm(join(project(), "public"), { recursive: true, force: true });
		await make();
		expect(lines.filter((line) => line.startsWith("error"))).toEqual([]);
		const game = await openGame(scenePath(), scripts);
		look(game, way);
		game.dispose();
		written.push(JSON.parse(await readFile(join(project(), "public/scene/main.korvale"), "utf8")));
	}
	expect(written[1]).toEqual(written[0]);
}
