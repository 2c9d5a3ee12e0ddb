import { dirname, join, relative } from "desktop-shell/paths";
import { listGltfNames, replaceGltfNames } from "../../../loader/gltf-names.ts";
import { type MovedPath, replaceMovedPaths } from "./replace-paths.ts";

// Files of a project name others by their paths in the project. Only ".gltf" files name them relative to their own folders.

const isRelative = (path: string) => /\.gltf$/i.test(path);

/** What a file says of others, by their paths in the project. `path` is its own. */
export const readNames = (path: string, text: string): string =>
	isRelative(path)
		? listGltfNames(text)
				.map((name) => join(dirname(path), name))
				.join("\n")
		: text;

/** Lets it name moved assets by their new paths. */
export function replaceNames(path: string, text: string, moves: MovedPath[]): string {
	if (!isRelative(path)) {
		return replaceMovedPaths(text, moves);
	}
	const folder = dirname(path);
	return replaceGltfNames(text, (name) => {
		const named = join(folder, name);
		const present = replaceMovedPaths(named, moves);
		return present === named ? name : relative(folder, present);
	});
}
