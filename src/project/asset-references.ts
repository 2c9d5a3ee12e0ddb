import { paths } from "desktop-shell/page";
import { findPackage, namesOthers } from "../assets/index.ts";
import { listProjectFiles } from "./list-files.ts";
import { parseRecord, readFiles } from "./load/read-files.ts";
import { findMovedPaths } from "./moves/asset-moves.ts";
import { findCodeReferences } from "./moves/code-references.ts";
import { replacePathsInFiles } from "./moves/rewrite/path-replacers.ts";
import type { MovedPath } from "./moves/rewrite/replace-paths.ts";

/** What names one of these files and folders in the project: its assets and its code, by their paths in the project. */
export async function findUsers(projectFolder: string, named: readonly string[]): Promise<string[]> {
	const present = named.map((path) => paths.relative(projectFolder, path));
	const isAmong = (names: string[], path: string) => names.some((name) => path === name || paths.isInside(name, path));
	// Some files may still refer to moved assets by their old paths.
	const moved = await findMovedPaths(projectFolder);
	const known = [...present, ...moved.flatMap(([oldPath, newPath]) => (isAmong(present, newPath) ? [oldPath] : []))];
	// A file uses an asset if a move of the asset would change the file.
	const moves = known.map((path): MovedPath => [path, `${path}.moved`]);
	const names = [...(await listProjectFiles(projectFolder)).keys()];
	const searched = names.filter(namesOthers).map((name) => paths.join(projectFolder, name));
	const { rewritten } = await replacePathsInFiles({ projectFolder, moves, paths: searched, isTrial: true });
	const users = rewritten.map(({ path }) => paths.relative(projectFolder, path));
	// The paths of GUIs begin below "assets", and no move changes them: scenes know GUIs by their numbers.
	const guis = names.filter((name) => /\.scene\/gui\/[^/]+\.json$/i.test(name));
	for await (const { name, content } of readFiles(projectFolder, guis)) {
		if (isAmong(known, `assets/${parseRecord(content)?.relativePath}`)) {
			users.push(name);
		}
	}
	const code = await findCodeReferences(projectFolder, moves);
	return [...new Set([...users.map((name) => findPackage(name) ?? name), ...code.map(({ source }) => source)])].sort();
}
