import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../../tools/reason.ts";
import { getExportedName, getGamePath } from "../export/exported-scene.ts";
import { listFiles } from "../export/files.ts";
import { standingFiles } from "../scene-folder.ts";
import { findScenes, packScene } from "./pack.ts";

let running: Promise<void> | null = null;

/**
 * A game goes on to other scenes than the one that was played: those that nobody has saved here, copies and the work of colleagues,
 * have no game yet, or an older one.
 */
export function packOutdatedScenes(editor: EditorWindow, projectFolder: string, openScene: string): Promise<void> {
	running ??= packThem(editor, projectFolder, openScene).finally(() => {
		running = null;
	});
	return running;
}

async function packThem(editor: EditorWindow, projectFolder: string, openScene: string): Promise<void> {
	const { scenes } = await findScenes(projectFolder);
	// Of several with one name, the game has the first.
	const others = new Map(scenes.reverse().map((scenePath) => [getExportedName(scenePath), scenePath]));
	others.delete(getExportedName(openScene));
	const areOutdated = await Promise.all([...others.values()].map((scenePath) => isOutdated(projectFolder, scenePath)));
	for (const [name, scenePath] of [...others].filter((_, index) => areOutdated[index])) {
		await packScene(editor, { projectFolder, scenePath, name }).catch((error) =>
			editor.layout.console.error(`"${paths.relative(projectFolder, scenePath)}" was not exported: ${reasonOf(error)}`),
		);
	}
}

async function isOutdated(projectFolder: string, scenePath: string): Promise<boolean> {
	const game = await files.stat(getGamePath(projectFolder, scenePath));
	if (!game) {
		return true;
	}
	const own = [...(await listFiles(scenePath))].filter(([name]) => !standingFiles.has(name)).map(([, { modified }]) => modified);
	// Objects that were removed leave no other trace.
	const folders = await Promise.all((await files.listFolders(scenePath)).map((name) => files.stat(paths.join(scenePath, name))));
	return [...own, ...folders.map((folder) => folder?.modified ?? 0)].some((modified) => modified > game.modified);
}
