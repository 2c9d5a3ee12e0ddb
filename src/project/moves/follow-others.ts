import { files, paths } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import { listShown } from "../../tools/scene/contents.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { getSceneFiles } from "../scene-files.ts";
import { findMovedPaths } from "./asset-moves.ts";
import { followMovesInScene } from "./follow.ts";
import { listMovedNames } from "./follow-in-window.ts";

// A window isn't notified when a pull or another application moves assets. Without this, its next save would write the old paths.

/** Updates the scene by the project's list of moves, which exists until the next save in any window. */
export async function followListedMoves(scene: Scene, projectFolder: string): Promise<void> {
	const moves = await findMovedPaths(projectFolder);
	if (moves.length > 0) {
		const named = moves.map(([oldPath, { newRelativePath }]): [string, string] => [oldPath, newRelativePath]);
		followMovesInScene(scene, listMovedNames({ projectFolder, named }));
	}
}

/** After that save, the new paths are only in the scene's files, where the textures have the same numbers. */
export async function followSavedMoves(scene: Scene, projectFolder: string, scenePath: string): Promise<void> {
	const known = getSceneFiles(scene);
	const changed = [...known.theirs].flatMap(([name, digest]) => (digest !== null && name.endsWith(".json") ? [name] : []));
	const lost = changed.length > 0 ? await findLostImages(scene, projectFolder) : new Map<number, string>();
	if (lost.size === 0) {
		return;
	}
	const texts = new Map<string, string>();
	const found = new Map<string, Set<string>>();
	for await (const { name, content } of readFiles(scenePath, changed)) {
		try {
			const text = decodeText(content);
			JSON.parse(text, (_, value: PlainRecord | null) => {
				const oldName = lost.get(value?.["uniqueId"]);
				if (oldName && typeof value!["name"] === "string") {
					found.set(oldName, (found.get(oldName) ?? new Set()).add(value!["name"]));
				}
				return value;
			});
			texts.set(name, text);
		} catch {
			// The save reports damaged files.
		}
	}
	// If textures of one image now show different ones, the image wasn't moved: other images were chosen for them.
	const renamed = [...found].flatMap(([oldName, [present, ...others]]): [string, string][] =>
		others.length > 0 ? [] : [[oldName, present!]],
	);
	const tags = await files.getTags(renamed.map(([, present]) => paths.join(projectFolder, present)));
	const named = renamed.filter((_, index) => tags[index] !== null);
	if (named.length === 0) {
		return;
	}
	followMovesInScene(scene, listMovedNames({ projectFolder, named }));
}

/** By the numbers of their textures. */
async function findLostImages(scene: Scene, projectFolder: string): Promise<Map<number, string>> {
	const textures = listShown(scene, "textures").filter(({ name }) => name && !name.startsWith("data:"));
	const tags = await files.getTags(textures.map(({ name }) => paths.join(projectFolder, name)));
	return new Map(textures.filter((_, index) => tags[index] === null).map(({ uniqueId, name }) => [uniqueId, name]));
}
