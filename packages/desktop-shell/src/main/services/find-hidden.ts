import { promises as fs } from "node:fs";
import { join } from "node:path";

/**
 * All hidden files and folders below a folder that have one of these extensions, by their names in it. Other hidden folders are not
 * entered, and links not followed.
 */
export async function findHidden(root: string, extensions: readonly string[]): Promise<string[]> {
	const search = async (folder: string): Promise<string[]> => {
		// One that vanished, or that nobody may read, holds nothing.
		const entries = await fs.readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
		const hidden = entries.filter(({ name }) => name.startsWith(".") && extensions.some((extension) => name.endsWith(extension)));
		const folders = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith("."));
		const deeper = await Promise.all(folders.map(({ name }) => search(`${folder}${name}/`)));
		return [...hidden.map(({ name }) => folder + name), ...deeper.flat()];
	};
	return search("");
}
