/*
 * Builds an object shaped like Node's `fs` whose work is requested over the link. One loop over
 * the operation names fills both this object and its `promises`: the awaited and callback forms
 * share one asynchronous request, the blocking form makes a synchronous one. Results of these
 * operations arrive as plain data, and `restore` gives them back the methods that callers expect.
 */
import { Buffer } from "buffer";
import type { PlainDirent, PlainStats } from "../../messages.ts";
import { request, requestAnySync } from "../link.ts";

/** The functions of Node's `fs`, each in its three forms: awaited, with a callback, and blocking. */
const operations = [
	"access",
	"appendFile",
	"chmod",
	"copyFile",
	"cp",
	"lstat",
	"mkdir",
	"mkdtemp",
	"readdir",
	"readFile",
	"readlink",
	"realpath",
	"rename",
	"rm",
	"rmdir",
	"stat",
	"symlink",
	"truncate",
	"unlink",
	"utimes",
	"writeFile",
] as const;

type Callback = (error: Error | null, value?: unknown) => void;

const kindTests = (kind: PlainStats["kind"]) => ({
	isFile: () => kind === "file",
	isDirectory: () => kind === "folder",
	isSymbolicLink: () => kind === "link",
});

/**
 * `kind` is split off and survives only as the three test methods, whereas a directory entry in
 * `restore` keeps it as a property too.
 */
function restoreStats({ kind, ...numbers }: PlainStats) {
	const { mtimeMs, atimeMs, ctimeMs, birthtimeMs } = numbers;
	const dates = { mtime: new Date(mtimeMs), atime: new Date(atimeMs), ctime: new Date(ctimeMs), birthtime: new Date(birthtimeMs) };
	return { ...numbers, ...dates, ...kindTests(kind) };
}

function restore(value: unknown): unknown {
	if (value instanceof Uint8Array) {
		// Shares the memory instead of copying it. Offset and length are needed because the array
		// may cover only part of its buffer.
		return Buffer.from(value.buffer, value.byteOffset, value.byteLength);
	}
	if (Array.isArray(value)) {
		return value.map((entry: string | PlainDirent) => (typeof entry === "string" ? entry : { ...entry, ...kindTests(entry.kind) }));
	}
	return typeof value === "object" && value !== null ? restoreStats(value as PlainStats) : value;
}

const promises: Record<string, (...args: unknown[]) => Promise<unknown>> = {};
const fs: Record<string, unknown> = {
	promises,
	constants: { F_OK: 0, X_OK: 1, W_OK: 2, R_OK: 4, COPYFILE_EXCL: 1 },
};

for (const name of operations) {
	promises[name] = async (...args) => restore(await request("modules.fs", name, args));
	fs[`${name}Sync`] = (...args: unknown[]) => restore(requestAnySync("modules.fs", [name, args], name === "readFile"));
	fs[name] = (...args: unknown[]) => {
		const callback = args.pop() as Callback;
		// Both handlers go to one `then`, so an error thrown by the callback isn't handed to it in
		// a second call.
		promises[name]!(...args).then(
			(value) => callback(null, value),
			(error) => callback(error),
		);
	};
}

const exists = (path: string) => request("files.exists", path);
fs.existsSync = (path: string) => requestAnySync("files.exists", [path]);
fs.exists = (path: string, callback: (found: boolean) => void) => exists(path).then(callback);

export { fs, promises as fsPromises };
