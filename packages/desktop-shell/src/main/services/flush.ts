import { execFile } from "node:child_process";
import { promises as fs } from "node:fs";
import { dirname } from "node:path";
import { promisify } from "node:util";

/** With more files, waiting for each of them would take minutes on a slow disk. */
const maxAlone = 16;

/** Resolves when the content of files, and the entries of folders, would survive a power failure. */
export async function flush(paths: string[]): Promise<void> {
	if (paths.length <= maxAlone || !(await flushDisks(paths))) {
		await Promise.all(paths.map(flushAlone));
	}
}

/** Flushes the whole disk at once. Only Linux has a program for this that waits for the end. */
function flushDisks(paths: string[]): Promise<boolean> {
	const folders = [...new Set(paths.map((path) => dirname(path)))];
	return promisify(execFile)("sync", ["--file-system", ...folders]).then(
		() => true,
		() => false,
	);
}

async function flushAlone(path: string): Promise<void> {
	try {
		const file = await fs.open(path, process.platform === "win32" ? "r+" : "r");
		try {
			await file.sync();
		} finally {
			await file.close();
		}
	} catch (error) {
		// Not every system supports this for folders.
		if (!(await fs.stat(path)).isDirectory()) {
			throw error;
		}
	}
}
