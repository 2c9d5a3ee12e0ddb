import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../../tools/reason.ts";
import { getExportedName } from "../export/exported-scene.ts";
import { findOutdatedGames } from "../export/outdated-games.ts";
import { packScene } from "./pack.ts";

let running: Promise<void> | null = null;

/**
 * Exports the other scenes of the project before a game starts, since it may load them. Scenes that were copied or changed by
 * colleagues, and those whose materials, effects or GUIs have changed, were not exported by a save.
 */
export function packOutdatedScenes(
	editor: EditorWindow,
	projectFolder: string,
	openScene: string,
	onScene?: (name: string) => void,
): Promise<void> {
	running ??= packThem(editor, projectFolder, openScene, onScene).finally(() => {
		running = null;
	});
	return running;
}

async function packThem(editor: EditorWindow, projectFolder: string, openScene: string, onScene = (_: string) => {}): Promise<void> {
	for (const [name, scenePath] of await findOutdatedGames(projectFolder)) {
		if (name !== getExportedName(openScene)) {
			onScene(paths.relative(projectFolder, scenePath));
			await packScene(editor, projectFolder, scenePath).catch((error) =>
				editor.layout.console.error(`"${paths.relative(projectFolder, scenePath)}" was not exported: ${reasonOf(error)}`),
			);
		}
	}
}
