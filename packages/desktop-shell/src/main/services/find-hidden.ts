import { join } from "node:path";
import { readFolder } from "./read-folder.ts";

/**
 * The relative paths of all hidden files and folders below a folder that have one of these extensions. Doesn't search other
 * hidden folders, and doesn't follow links.
 */
export async function findHidden(root: string, extensions: readonly string[]): Promise<string[]> {
	const search = async (folder: string): Promise<string[]> => {
		// A folder that was removed meanwhile, or can't be read, counts as empty.
		const entries = await readFolder(join(root, folder)).catch(() => []);
		const hidden = entries.filter(({ name }) => name.startsWith(".") && extensions.some((extension) => name.endsWith(extension)));
		const folders = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith("."));
		const deeper = await Promise.all(folders.map(({ name }) => search(`${folder}${name}/`)));
		return [...hidden.map(({ name }) => folder + name), ...deeper.flat()];
	};
	return search("");
}
