import { type Dirent, promises as fs, readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";

/** How long the main process may work for one window without looking at the others. */
const maxSlice = 8;

const compareNames = (a: [key: string, name: string], b: [key: string, name: string]) => (a[0] < b[0] ? -1 : a[0] > b[0] ? 1 : 0);

/**
 * All folders below one, each behind the folder that holds it and sorted without regard to case. Hidden ones are left out with
 * all that they hold, and so are those with certain extensions. Links are not followed: they may lead back.
 */
export async function listFolders(root: string, excludedExtensions: readonly string[]): Promise<string> {
	const found: string[] = [];
	let sliceStart = performance.now();
	let isQuick = true;
	/** Asking at once takes a part of the time, but a disk that answers slowly must block nobody. */
	const read = async (folder: string): Promise<Dirent[]> => {
		if (!isQuick) {
			return fs.readdir(folder, { withFileTypes: true });
		}
		const start = performance.now();
		const entries = readdirSync(folder, { withFileTypes: true });
		isQuick = performance.now() - start < maxSlice;
		return entries;
	};
	const isListed = ({ name }: Dirent) => {
		const lower = name.toLowerCase();
		return !name.startsWith(".") && !excludedExtensions.some((extension) => lower.endsWith(extension));
	};
	const walk = async (folder: string): Promise<void> => {
		if (performance.now() - sliceStart > maxSlice) {
			await setImmediate();
			sliceStart = performance.now();
		}
		// One that vanished, or that nobody may read, holds nothing.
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
