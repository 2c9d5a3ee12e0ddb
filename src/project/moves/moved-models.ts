import { files, paths } from "desktop-shell/page";
import { isAsset } from "../../assets/index.ts";
import { replaceGltfNames } from "../../loader/gltf-names.ts";
import { listFolder, listNamedFiles, listOnce } from "../../loader/named-files.ts";
import { forEachPooled } from "../../tools/pool.ts";
import type { Moves } from "./follow.ts";

const modelsAtOnce = 50;

/**
 * A ".gltf" file names others relative to itself: another folder can hold other files of the same names. So this is to be called
 * before such files move, and its answer right after, with the moves that have happened: then the models name the same files as before.
 */
export async function readMovedModels(projectFolder: string, moved: Iterable<string>): Promise<(moves: Moves) => Promise<void>> {
	const list = listOnce(listFolder);
	const models = new Map<string, ReadonlyMap<string, string | null>>();
	await forEachPooled(
		[...moved].filter((path) => isAsset(path, "gltf")),
		modelsAtOnce,
		async (path) => models.set(path, await listNamedFiles(paths.join(projectFolder, path), list)),
	);
	return (moves) =>
		forEachPooled(models, modelsAtOnce, async ([oldPath, named]) => {
			const newPath = moves.get(oldPath);
			if (newPath !== undefined) {
				await rename(paths.join(projectFolder, newPath), findNewNames(projectFolder, named, [oldPath, newPath], moves));
			}
		});
}

/** Old name → new name. */
function findNewNames(
	projectFolder: string,
	named: ReadonlyMap<string, string | null>,
	[oldPath, newPath]: [string, string],
	moves: Moves,
): Map<string, string> {
	const names = new Map<string, string>();
	for (const [name, path] of named) {
		const before = path && paths.relative(projectFolder, path);
		if (before) {
			const present = paths.relative(paths.dirname(newPath), moves.get(before) ?? before);
			if (present !== paths.relative(paths.dirname(oldPath), before)) {
				names.set(name, present);
			}
		}
	}
	return names;
}

async function rename(path: string, names: ReadonlyMap<string, string>): Promise<void> {
	if (names.size > 0) {
		await files.write(
			path,
			replaceGltfNames(await files.readText(path), (name) => names.get(name) ?? name),
		);
	}
}
