import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { temporaryDirectoryName } from "../tools/project.ts";

// The last position of the editor's camera in each scene. It isn't stored in the scene's files, because every user would change
// it there, and git could not merge their work.

/** Both paths are absolute ones of folders. */
const getViewPath = (projectPath: string, scenePath: string) =>
	paths.join(projectPath, temporaryDirectoryName, "views", `${paths.relative(projectPath, scenePath)}.json`);

/** The record of the viewport's camera; null for a scene that was never saved here. */
export async function readSceneView(projectPath: string, scenePath: string): Promise<PlainRecord | null> {
	const view = await files.readJson(getViewPath(projectPath, scenePath)).catch(() => null);
	return isRecord(view) ? view : null;
}

/** Null removes it. */
export async function writeSceneView(projectPath: string, scenePath: string, view: PlainRecord | null): Promise<void> {
	const path = getViewPath(projectPath, scenePath);
	if (!view) {
		await files.remove(path).catch(() => {}); // there was none
		return;
	}
	const text = JSON.stringify(view);
	if ((await files.readText(path).catch(() => "")) !== text) {
		await files.createFolder(paths.dirname(path));
		await files.write(path, text);
	}
}

/** Keeps the view of a scene that was renamed. */
export async function moveSceneView(projectPath: string, from: string, to: string): Promise<void> {
	await writeSceneView(projectPath, to, await readSceneView(projectPath, from));
	await writeSceneView(projectPath, from, null);
}
