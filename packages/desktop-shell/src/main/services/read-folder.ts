import { type Dirent, promises as fs } from "node:fs";
import { basename, join } from "node:path";
import { composePath } from "../file-access.ts";

export type FolderEntry = Pick<Dirent, "name" | "isFile" | "isDirectory" | "isSymbolicLink">;

/**
 * Entries as all systems know them: see `composePath`. On Windows, Node.js can take the files and folders that OneDrive or Dropbox
 * synchronize for links, which searches don't follow. Real links stay links.
 */
export async function correctEntries(folder: string, entries: Dirent[]): Promise<FolderEntry[]> {
	if (process.platform === "darwin") {
		for (const entry of entries) {
			entry.name = basename(composePath(join(folder, entry.name)));
		}
	}
	if (process.platform !== "win32") {
		return entries;
	}
	const correct = async (entry: Dirent): Promise<FolderEntry> => {
		const stats = entry.isSymbolicLink() && (await fs.lstat(join(folder, entry.name)).catch(() => null));
		return stats ? Object.assign(stats, { name: entry.name }) : entry;
	};
	return Promise.all(entries.map(correct));
}

export const readFolder = async (folder: string): Promise<FolderEntry[]> =>
	correctEntries(folder, await fs.readdir(folder, { withFileTypes: true }));

/** The relative paths of all files below a folder, with slashes. */
export async function listFiles(root: string): Promise<string[]> {
	const search = async (folder: string): Promise<string[]> => {
		const entries = await readFolder(join(root, folder));
		const found = entries.map(async (entry) =>
			entry.isDirectory() ? search(`${folder}${entry.name}/`) : entry.isFile() ? [folder + entry.name] : [],
		);
		return (await Promise.all(found)).flat();
	};
	return search("");
}
