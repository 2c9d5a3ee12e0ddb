/*
 * Answers a page's requests to find modules and to run Node.js file operations. A file operation
 * first has to be in a fixed set of names, then the paths it changes are checked against the
 * window's file access, and only then does it run. Its result is reduced to plain data before it
 * goes back.
 */
import { type Dirent, promises as fs, type Stats } from "node:fs";
import type { PlainDirent, PlainStats } from "../../messages.ts";
import type { FileAccess } from "../file-access.ts";
import type { HandlersOf } from "./handlers.ts";
import { readRegularText } from "./regular-file.ts";
import { resolveModule } from "./resolve-module.ts";

const operations = new Set(
	"access appendFile chmod copyFile cp lstat mkdir mkdtemp readdir readFile readlink realpath rename rm rmdir stat symlink truncate unlink utimes writeFile".split(
		" ",
	),
);

const kindOf = (entry: Stats | Dirent): PlainStats["kind"] =>
	entry.isFile() ? "file" : entry.isDirectory() ? "folder" : entry.isSymbolicLink() ? "link" : "other";

/**
 * `Stats` and `Dirent` tell their kind through methods, which plain data can't carry, so the
 * answer is stored in `kind`. A `readFile` result has no `isFile` and passes through unchanged.
 */
function toPlain(value: unknown): unknown {
	if (Array.isArray(value)) {
		return value.map((entry: string | Dirent): string | PlainDirent =>
			typeof entry === "string" ? entry : { name: entry.name, parentPath: entry.parentPath, kind: kindOf(entry) },
		);
	}
	if (typeof value === "object" && value !== null && "isFile" in value) {
		const { size, mode, mtimeMs, atimeMs, ctimeMs, birthtimeMs, ino, dev } = value as Stats;
		return { size, mode, mtimeMs, atimeMs, ctimeMs, birthtimeMs, ino, dev, kind: kindOf(value as Stats) };
	}
	return value;
}

/** Operation → indices of the arguments with paths that it changes. All other operations only read. */
const changed: Record<string, number[]> = {
	...Object.fromEntries(["appendFile", "chmod", "mkdir", "truncate", "utimes", "writeFile", "mkdtemp"].map((name) => [name, [0]])),
	...Object.fromEntries(["rm", "rmdir", "unlink"].map((name) => [name, [0]])),
	copyFile: [1],
	cp: [1],
	rename: [0, 1],
	symlink: [1],
};

/** Code of the project can only be loaded once the user trusts it, and may then do what any program may. */
async function requireAccess(fileAccess: FileAccess, operation: string, args: unknown[]): Promise<void> {
	if (fileAccess.isTrusted) {
		return;
	}
	// `rename` has both its paths checked, `copyFile` only its target at index 1, and `stat` none,
	// since it has no entry.
	for (const index of changed[operation] ?? []) {
		const path = String(args[index]);
		await fileAccess.resolveToWrite(path);
	}
}

export const modules: HandlersOf<"modules"> = {
	"modules.resolve": (_, request, from) => resolveModule(request, from),
	"modules.find": async (_, request, from) => {
		const path = resolveModule(request, from);
		// An unresolved module gives null, while a failure to read a resolved one rejects.
		return path ? { path, source: await readRegularText(path) } : null;
	},
	"modules.fs": async ({ window: { fileAccess } }, operation, args) => {
		if (!operations.has(operation)) {
			throw new Error(`fs.${operation} is not offered to pages.`);
		}
		// This must come before the call: if it rejects, nothing on the disk has been touched yet.
		await requireAccess(fileAccess, operation, args);
		const run = fs[operation as "readFile"] as (...args: unknown[]) => Promise<unknown>;
		return toPlain(await run(...args));
	},
};
