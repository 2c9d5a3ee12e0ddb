import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { temporaryDirectoryName } from "../tools/project.ts";
import { mayAskGit } from "./git/git.ts";
import { findMovedPaths } from "./moves/asset-moves.ts";
import { findMovesInGit } from "./moves/moves-in-git.ts";
import { checkScenePath, isLost } from "./scene-folder.ts";

// Each user's copy of a project opens with the scene that they had open last. The project file, which is shared through git, only
// names the scene for the first opening.

const getNotePath = (projectFolder: string) => paths.join(projectFolder, temporaryDirectoryName, "open-scene.json");

export async function noteOpenScene({ state, props }: EditorWindow): Promise<void> {
	if (!state.projectPath || !state.lastOpenedScenePath || props.editedScenePath !== undefined) {
		return;
	}
	const projectFolder = paths.dirname(state.projectPath);
	const notePath = getNotePath(projectFolder);
	const note = JSON.stringify(paths.relative(projectFolder, state.lastOpenedScenePath));
	try {
		if ((await files.readText(notePath).catch(() => "")) !== note) {
			await files.createFolder(paths.dirname(notePath));
			await files.write(notePath, note);
		}
	} catch (error) {
		console.warn("The project may open with another scene the next time.", error);
	}
}

/** The scene that was open last; null when there is no such scene any more. */
export async function findNotedScene(projectFolder: string): Promise<string | null> {
	const name = await files.readJson(getNotePath(projectFolder)).catch(() => null);
	return typeof name === "string" ? findScene(projectFolder, name) : null;
}

/** The present path of a scene that had this path in the project, and may have been moved since. Null if it was removed. */
export async function findScene(projectFolder: string, name: string): Promise<string | null> {
	const path = paths.join(projectFolder, name);
	if (!(await isGone(projectFolder, path))) {
		return path;
	}
	const inGit = (await mayAskGit(projectFolder)) ? await findMovesInGit(projectFolder).catch(() => []) : []; // a long history takes too long
	const moves = [...(await findMovedPaths(projectFolder)), ...inGit];
	const move = moves.find(([oldPath]) => oldPath === name.replace(/^\//, ""));
	return move ? paths.join(projectFolder, move[1].newRelativePath) : null;
}

/** False for folders that can't be a scene: their contents aren't read, and the loader reports the error. */
async function isGone(projectFolder: string, scenePath: string): Promise<boolean> {
	if (!(await files.exists(scenePath))) {
		return true;
	}
	return checkScenePath(projectFolder, scenePath).then(
		() => isLost(scenePath),
		() => false,
	);
}
