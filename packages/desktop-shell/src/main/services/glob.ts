import type { readdir } from "node:fs";
import { isAbsolute } from "node:path";
import type { GlobOptions } from "../../messages.ts";
import { type FolderEntry, readFolder } from "./read-folder.ts";

type Callback = (error: Error | null, entries?: FolderEntry[]) => void;

/** The only way in which the search calls it. */
function readEntries(folder: string, _options: object, callback: Callback): void {
	readFolder(folder).then((entries) => callback(null, entries), callback);
}

/** Ignores names that begin with ".". The order is always the same. Absolute patterns return absolute paths. */
export async function findByPattern(patterns: string[], { cwd, ignore, absolute, nodir }: GlobOptions): Promise<string[]> {
	const { glob } = await import("tinyglobby");
	const found = await glob(patterns, {
		cwd: cwd ?? process.cwd(),
		ignore: ignore ?? [],
		absolute: absolute ?? patterns.every((pattern) => isAbsolute(pattern)),
		onlyFiles: nodir ?? false,
		expandDirectories: false,
		followSymbolicLinks: false,
		fs: { readdir: readEntries as typeof readdir },
	});
	return found.map((path) => (path.length > 1 && path.endsWith("/") ? path.slice(0, -1) : path)).sort();
}
