import { files, paths } from "desktop-shell/page";
import { isAsset } from "../../assets/index.ts";
import { listGltfNames, replaceGltfNames } from "../../loader/gltf-names.ts";
import { findNamedFile, listFolder, listOnce } from "../../loader/named-files.ts";
import { forEachPooled } from "../../tools/pool.ts";
import type { Moves } from "./follow.ts";

const modelsAtOnce = 50;

/**
 * A ".gltf" file names others relative to itself: another folder can hold other files of the same names. So this is to be called
 * before such files move, and its answer right after, with the moves that have happened: then the models name the same files as before.
 */
export async function readMovedModels(projectFolder: string, moving: Moves): Promise<(moves: Moves) => Promise<void>> {
	const inProject = (path: string) => paths.join(projectFolder, path);
	const list = listOnce(listFolder);
	/** By the path of the model: what it names, by its names. All are paths in the project. */
	const models = new Map<string, Map<string, string>>();
	const read = async (model: string) => {
		const named = new Map<string, string>();
		// One that can't be read moves as it is.
		for (const name of listGltfNames(await files.readText(inProject(model)).catch(() => ""))) {
			const path = paths.join(paths.dirname(model), name);
			// Most move together with their models.
			const file = moving.has(path) ? inProject(path) : await findNamedFile(inProject(model), name, list);
			if (file) {
				named.set(name, paths.relative(projectFolder, file));
			}
		}
		models.set(model, named);
	};
	await forEachPooled(
		[...moving.keys()].filter((path) => isAsset(path, "gltf")),
		modelsAtOnce,
		read,
	);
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
function findNewNames(model: string, present: string, named: ReadonlyMap<string, string>, moves: Moves): Map<string, string> {
	const names = new Map<string, string>();
	for (const [name, path] of named) {
		const newName = paths.relative(paths.dirname(present), moves.get(path) ?? path);
		if (newName !== paths.relative(paths.dirname(model), path)) {
			names.set(name, newName);
		}
	}
	return names;
}
