import { files, paths } from "desktop-shell/page";
import { isAsset } from "../../assets/index.ts";
import { listGltfNames, replaceGltfNames } from "../../loader/gltf-names.ts";
import { findNamedFile, listFolder, listOnce } from "../../loader/named-files.ts";
import { forEachPooled } from "../../tools/pool.ts";
import { findMovedPaths } from "./asset-moves.ts";
import type { Moves } from "./follow.ts";
import { type MovedPath, replaceMovedPaths } from "./rewrite/replace-paths.ts";

const modelsAtOnce = 50;

/**
 * A ".gltf" file names others relative to itself: another folder can hold other files of the same names. So this is to be called
 * before such files move, and its answer right after, with the moves that have happened: then the models name the same files as before.
 */
export async function readMovedModels(projectFolder: string, moving: Moves): Promise<(moves: Moves) => Promise<void>> {
	const inProject = (path: string) => paths.join(projectFolder, path);
	const list = listOnce(listFolder);
	const moved = [...moving.keys()].filter((path) => isAsset(path, "gltf"));
	// A model's file may still name others by their paths before these moves, and these mean nothing in another folder.
	const earlier = moved.length > 0 ? await findMovedPaths(projectFolder) : [];
	/** By the path of the model: where its file says that something is, and where that is, by its names. All are paths in the project. */
	const models = new Map<string, Map<string, MovedPath>>();
	const read = async (model: string) => {
		const named = new Map<string, MovedPath>();
		// One that can't be read moves as it is.
		for (const name of listGltfNames(await files.readText(inProject(model)).catch(() => ""))) {
			const path = paths.join(paths.dirname(model), name);
			const present = replaceMovedPaths(path, earlier);
			const isRenamed = present !== path;
			// Most move together with their models.
			const file = isRenamed || moving.has(path) ? inProject(present) : await findNamedFile(inProject(model), name, list);
			if (file) {
				const found = paths.relative(projectFolder, file);
				named.set(name, [isRenamed ? path : found, found]);
			}
		}
		models.set(model, named);
	};
	await forEachPooled(moved, modelsAtOnce, read);
	return (moves) =>
		forEachPooled(models, modelsAtOnce, async ([model, named]) => {
			const present = moves.get(model) ?? model;
			const names = findNewNames(model, present, named, moves);
			if (names.size > 0) {
				const text = await files.readText(inProject(present));
				const renamed = replaceGltfNames(text, (name) => names.get(name) ?? name);
				await files.write(inProject(present), renamed);
			}
		});
}

/** Old name → new name, of those that differ. */
function findNewNames(model: string, present: string, named: ReadonlyMap<string, MovedPath>, moves: Moves): Map<string, string> {
	const names = new Map<string, string>();
	for (const [name, [oldPath, path]] of named) {
		const newName = paths.relative(paths.dirname(present), moves.get(path) ?? path);
		if (newName !== paths.relative(paths.dirname(model), oldPath)) {
			names.set(name, newName);
		}
	}
	return names;
}
