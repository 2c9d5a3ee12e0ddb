import { files, paths } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import { listShown } from "../../tools/scene/contents.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { getSceneFiles } from "../scene-files.ts";
import { findMovedPaths } from "./asset-moves.ts";
import { followMovesInScene } from "./follow.ts";
import { listMovedNames } from "./follow-in-window.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";

// A window isn't notified when a pull or another application moves assets. Without this, its next save would write the old paths.

/** `named`: old and present paths in the project. */
export function followNamed(scene: Scene, projectFolder: string, named: MovedPath[]): void {
	if (named.length > 0) {
		followMovesInScene(scene, listMovedNames({ projectFolder, named }));
	}
}

/** Updates the scene by the project's list of moves, which exists until the next save in any window. */
export const followListedMoves = async (scene: Scene, projectFolder: string): Promise<void> =>
	followNamed(scene, projectFolder, await findMovedPaths(projectFolder));

/** After that save, the new paths are only in the scene's files, where the textures have the same numbers. */
export async function followSavedMoves(scene: Scene, projectFolder: string, scenePath: string): Promise<void> {
	const changed = [...getSceneFiles(scene).theirs].flatMap(([name, digest]) => (digest !== null && name.endsWith(".json") ? [name] : []));
	if (changed.length === 0) {
		return;
	}
	const textures = listShown(scene, "textures").filter(({ name }) => name && !name.startsWith("data:"));
	const tags = await files.getTags(textures.map(({ name }) => paths.join(projectFolder, name)));
	const lost = new Map(textures.filter((_, index) => tags[index] === null).map(({ uniqueId, name }) => [uniqueId, name]));
	const newNames = new Map<string, Set<string>>();
	for await (const { content } of readFiles(scenePath, lost.size > 0 ? changed : [])) {
		try {
			JSON.parse(decodeText(content), (_, value: PlainRecord | null) => {
				const oldName = lost.get(value?.uniqueId);
				if (oldName && typeof value!.name === "string") {
					newNames.set(oldName, (newNames.get(oldName) ?? new Set()).add(value!.name));
				}
				return value;
			});
		} catch {
			// The save reports damaged files.
		}
	}
	// If textures of one image now show different ones, the image wasn't moved: other images were chosen for them.
	const named = [...newNames].flatMap(([oldName, [present, ...others]]): MovedPath[] =>
		others.length > 0 || present === oldName ? [] : [[oldName, present!]],
	);
	followNamed(scene, projectFolder, named);
}
