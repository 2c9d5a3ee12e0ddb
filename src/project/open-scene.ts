import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { temporaryDirectoryName } from "../tools/project.ts";
import { mayAskGit } from "./git/git.ts";
import { findMovedPaths } from "./moves/asset-moves.ts";
import { findMovesInGit } from "./moves/moves-in-git.ts";
import { checkScenePath, isLost } from "./scene-folder.ts";

// With which scene a project opens is each one's own matter. The project file, which git brings to everybody, names the one for those
// who open it for the first time.

const getNotePath = (projectFolder: string) => paths.join(projectFolder, temporaryDirectoryName, "open-scene.json");

export async function noteOpenScene({ state, props }: EditorWindow): Promise<void> {
	if (!state.projectPath || !state.lastOpenedScenePath || props.editedScenePath !== undefined) {
		return;
	}
	const projectFolder = paths.dirname(state.projectPath);
	const notePath = getNotePath(projectFolder);
	try {
		await files.createFolder(paths.dirname(notePath));
		await files.write(notePath, JSON.stringify(paths.relative(projectFolder, state.lastOpenedScenePath)));
	} catch (error) {
		console.warn("The project may open with another scene the next time.", error);
	}
}

/** The scene that was open last; null when there is no such scene any more. */
export async function findNotedScene(projectFolder: string): Promise<string | null> {
	const name = await files.readJson(getNotePath(projectFolder)).catch(() => null);
	return typeof name === "string" ? findScene(projectFolder, name) : null;
}

/** Where the scene lies that had this name in the project. It may have been moved since; null when it is gone. */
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

/** What was never a scene is refused when it is loaded, and nobody looks through it. */
async function isGone(projectFolder: string, scenePath: string): Promise<boolean> {
	if (!(await files.exists(scenePath))) {
		return true;
	}
	return checkScenePath(projectFolder, scenePath).then(
		() => isLost(scenePath),
		() => false,
	);
}
