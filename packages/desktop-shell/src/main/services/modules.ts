import { type Dirent, promises as fs, type Stats } from "node:fs";
import type { PlainDirent, PlainStats } from "../../messages.ts";
import type { HandlersOf } from "./handlers.ts";
import { resolveModule } from "./resolve-module.ts";

const operations = new Set(
	"access appendFile chmod copyFile cp lstat mkdir mkdtemp readdir readFile readlink realpath rename rm rmdir stat symlink truncate unlink utimes writeFile".split(
		" ",
	),
);

const kindOf = (entry: Stats | Dirent): PlainStats["kind"] =>
	entry.isFile() ? "file" : entry.isDirectory() ? "folder" : entry.isSymbolicLink() ? "link" : "other";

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

export const modules: HandlersOf<"modules"> = {
	"modules.resolve": (_, request, from) => resolveModule(request, from),
	"modules.find": async (_, request, from) => {
		const path = resolveModule(request, from);
		return path ? { path, source: await fs.readFile(path, "utf8") } : null;
	},
	"modules.fs": async (_, operation, args) => {
		if (!operations.has(operation)) {
			throw new Error(`fs.${operation} is not offered to pages.`);
		}
		const run = fs[operation as "readFile"] as (...args: unknown[]) => Promise<unknown>;
		return toPlain(await run(...args));
	},
};
