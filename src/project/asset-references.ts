import { files, paths } from "desktop-shell/page";
import { findPackage, namesOthers } from "../assets/index.ts";
import { splitArrayIntoChunks } from "../tools/tools.ts";
import { findMovedPaths } from "./moves/asset-moves.ts";
import { readNames } from "./moves/rewrite/names-in-files.ts";
import { type MovedPath, namesMovedPaths } from "./moves/rewrite/replace-paths.ts";

/** The assets of a project whose files name one of these files and folders, by their paths in the project. */
export async function findReferencingAssets(projectFolder: string, named: readonly string[]): Promise<string[]> {
	const present = named.map((path) => paths.relative(projectFolder, path));
	const isNamed = (path: string) => present.some((name) => path === name || paths.isInside(name, path));
	// Some files may still refer to moved assets by their old paths.
	const moved = await findMovedPaths(projectFolder);
	const oldPaths = moved.flatMap(([oldPath, { newRelativePath }]) => (isNamed(newRelativePath) ? [oldPath] : []));
	// A file uses an asset if a move of the asset would change the file.
	const moves = [...present, ...oldPaths].map((path): MovedPath => [path, { newRelativePath: `${path}.moved` }]);
	const assetsFolder = paths.join(projectFolder, "assets");
	const names = [...(await files.listTree(assetsFolder)).keys()].filter(namesOthers);
	const users = new Set<string>();
	for (const chunk of splitArrayIntoChunks(names, 100)) {
		await Promise.all(
			chunk.map(async (name) => {
				const user = `assets/${findPackage(name) ?? name}`;
				// A file that can't be read counts as having no references.
				const text = users.has(user) ? "" : await files.readText(paths.join(assetsFolder, name)).catch(() => "");
				if (namesMovedPaths(readNames(`assets/${name}`, text), moves)) {
					users.add(user);
				}
			}),
		);
	}
	return [...users].sort();
}
