import { readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { correctEntries, type FolderEntry, readFolder } from "./read-folder.ts";

/** Milliseconds for which the main process may work for one window before it serves the others. */
const maxSlice = 8;

const compareNames = (a: [key: string, name: string], b: [key: string, name: string]) => (a[0] < b[0] ? -1 : a[0] > b[0] ? 1 : 0);

/**
 * All folders below a folder: parents first, sorted without regard to case. Leaves out hidden folders and those with certain
 * extensions, including everything below them. Doesn't follow links, which may lead back.
 */
export async function listFolders(root: string, excludedExtensions: readonly string[]): Promise<string> {
	const found: string[] = [];
	let sliceStart = performance.now();
	let isQuick = true;
	/** Synchronous calls are much faster, but a slow disk must not block other windows. */
	const read = async (folder: string): Promise<FolderEntry[]> => {
		if (!isQuick) {
			return readFolder(folder);
		}
		const start = performance.now();
		const entries = readdirSync(folder, { withFileTypes: true });
		isQuick = performance.now() - start < maxSlice;
		return correctEntries(folder, entries);
	};
	const isListed = ({ name }: FolderEntry) => {
		const lower = name.toLowerCase();
		return !name.startsWith(".") && !excludedExtensions.some((extension) => lower.endsWith(extension));
	};
	const walk = async (folder: string): Promise<void> => {
		if (performance.now() - sliceStart > maxSlice) {
			await setImmediate();
			sliceStart = performance.now();
		}
		// A folder that was removed meanwhile, or can't be read, counts as empty.
		const entries = await read(join(root, folder)).catch(() => []);
		const names = entries
			.filter((entry) => entry.isDirectory() && isListed(entry))
			.map(({ name }): [string, string] => [name.toUpperCase(), name]);
		for (const [, name] of names.sort(compareNames)) {
			found.push(folder + name);
			await walk(`${folder}${name}/`);
		}
	};
	await walk("");
	return found.join("//");
}
