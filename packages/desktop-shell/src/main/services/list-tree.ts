import { promises as fs, type Stats, stat, statSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { promisify } from "node:util";
import type { FileTree } from "../../messages.ts";

const statFile = promisify(stat);
const filesAtOnce = 64;
const longestBatch = 4;

/**
 * Asking for one file after the other takes a fifth of the time that the file system's threads need for it. Only a disk that
 * answers slowly is left to them: nobody else may wait for it.
 */
async function statAll(paths: string[]): Promise<(Stats | undefined)[]> {
	const found: (Stats | undefined)[] = [];
	for (let isQuick = true; found.length < paths.length; ) {
		const batch = paths.slice(found.length, found.length + filesAtOnce);
		if (isQuick) {
			const start = performance.now();
			found.push(...batch.map(statNow));
			isQuick = performance.now() - start < longestBatch;
			await setImmediate();
		} else {
			found.push(...(await Promise.all(batch.map((path) => statFile(path).catch(() => undefined)))));
		}
	}
	return found;
}

/** Nothing for a file that has gone since its folder was read, and for a link to nothing. */
function statNow(path: string): Stats | undefined {
	try {
		return statSync(path, { throwIfNoEntry: false });
	} catch {
		return undefined;
	}
}

/** Every ordinary file below a folder. What a page compares with it may have changed a moment ago: nothing is remembered. */
export async function listTree(root: string, linkedFolders: readonly string[]): Promise<FileTree> {
	const names: string[] = [];
	const facts: number[] = [];
	// In the order of the folders, which is the same each time.
	const listFolder = async (folder: string): Promise<void> => {
		const entries = (await fs.readdir(join(root, folder), { withFileTypes: true })).filter(({ name }) => !name.startsWith("."));
		const others = entries.filter((entry) => !entry.isDirectory());
		const answers = await statAll(others.map(({ name }) => join(root, folder, name)));
		const stats = new Map(others.map((entry, index) => [entry, answers[index]]));
		for (const entry of entries) {
			const name = folder + entry.name;
			const found = stats.get(entry);
			if (entry.isDirectory() || (found?.isDirectory() && linkedFolders.includes(name))) {
				await listFolder(`${name}/`);
			} else if (found?.isFile()) {
				names.push(name);
				facts.push(found.size, found.mtimeMs);
			}
		}
	};
	await listFolder("");
	return { names: names.join("//"), facts: Float64Array.from(facts) };
}
