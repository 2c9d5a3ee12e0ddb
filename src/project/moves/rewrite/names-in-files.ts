import { dirname, join, relative } from "desktop-shell/paths";
import { listGltfNames, replaceGltfNames } from "../../../loader/gltf-names.ts";
import { type MovedPath, replaceMovedPaths } from "./replace-paths.ts";

// Files refer to others by their paths in the project. Only ".gltf" files contain paths relative to their own folder.

const isRelative = (path: string) => /\.gltf$/i.test(path);

/** A text with all references of a file, as paths in the project. `path` is that of the file itself. */
export const readNames = (path: string, text: string): string =>
	isRelative(path)
		? listGltfNames(text)
				.map((name) => join(dirname(path), name))
				.join("\n")
		: text;

/** Replaces the paths of moved assets in a file's text. */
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
