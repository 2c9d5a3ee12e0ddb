import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { findMovedPaths } from "./moves/asset-moves.ts";
import { findMovesInGit } from "./moves/moves-in-git.ts";
import { recordMovesOutside } from "./moves/moves-outside.ts";
import { readNote, writeNote } from "./notes.ts";
import { checkScenePath, hasScene, isLost } from "./scene-folder.ts";

// Each user's copy of a project opens with the scene that they had open last. The project file, which is shared through git, only
// names the scene for the first opening.

const noteName = "open-scene";

export async function noteOpenScene({ state, props }: EditorWindow): Promise<void> {
	if (!state.projectPath || !state.lastOpenedScenePath || props.editedScenePath !== undefined) {
		return;
	}
	const projectFolder = paths.dirname(state.projectPath);
	await writeNote(projectFolder, noteName, paths.relative(projectFolder, state.lastOpenedScenePath)).catch((error) =>
		console.warn("The project may open with another scene the next time.", error),
	);
}

/** The scene that was open last; null when there is no such scene any more. */
export async function findNotedScene(projectFolder: string): Promise<string | null> {
	const name = await readNote(projectFolder, noteName);
	if (typeof name !== "string") {
		return null;
	}
	if (!(await hasScene(paths.join(projectFolder, name)))) {
		await recordMovesOutside(projectFolder); // a file manager may have renamed it since
	}
	return findScene(projectFolder, name);
}

/** The present path of a scene that had this path in the project, and may have been moved since. Null if it was removed. */
export async function findScene(projectFolder: string, name: string): Promise<string | null> {
	const path = paths.join(projectFolder, name);
	if (await hasScene(path)) {
		return path;
	}
	const inGit = await findMovesInGit(projectFolder).catch(() => []); // a long history takes too long
	const moves = [...(await findMovedPaths(projectFolder)), ...inGit];
	const move = moves.find(([oldPath]) => oldPath === name.replace(/^\//, ""));
	if (move) {
		return paths.join(projectFolder, move[1]);
	}
	return (await isGone(projectFolder, path)) ? null : path;
}

/** False for folders that can't be a scene: their contents aren't read, and the loader reports the error. */
const isGone = (projectFolder: string, scenePath: string): Promise<boolean> =>
	checkScenePath(projectFolder, scenePath).then(
		() => isLost(scenePath),
		() => false,
	);
