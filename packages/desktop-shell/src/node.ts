// The shell's operations for files and images, for programs that run in Node.js without a window. The implementation is the same.
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { chooseFirstVersion } from "./json.ts";
import { FileAccess } from "./main/file-access.ts";
import { files as fileServices, toStat } from "./main/services/files.ts";
import { createImages } from "./main/services/images.ts";
import { readRegularFile } from "./main/services/regular-file.ts";
import type { FileTree, GlobOptions, SeenFile } from "./messages.ts";
import { readEntries, readFileTree } from "./page/file-tree.ts";

export * as paths from "./page/paths.ts";

type ServiceName = keyof typeof fileServices;

/** The access rights of the program, like those of a window. It can't write anything until a folder is set. */
export const fileAccess = new FileAccess((path, target) =>
	console.error(`${path} is a link that leads out of the project, to ${target}. It is left out.`),
);

/** only open files would need their page */
const sender = { window: { fileAccess: fileAccess } };

/**
 * Being async, it also turns an error that an operation throws at once into a rejected promise.
 * `T` is only a cast: the caller must name the type that the operation really returns.
 */
async function call<T>(name: ServiceName, ...args: unknown[]): Promise<T> {
	return (fileServices[name] as (...args: unknown[]) => T)(sender, ...args);
}

/** Called before each operation that changes the disk. It may throw to prevent it. */
type BeforeChange = (operation: string, path: string) => void | Promise<void>;

/**
 * Can be shared, because each call decodes a whole text and leaves no state behind. It drops a
 * byte order mark, which `readTextSync` keeps.
 */
const decoder = new TextDecoder();

/**
 * Doesn't go through `call`, so it has to ask for the access right itself, before it touches the
 * file.
 */
async function read(path: string): Promise<Uint8Array> {
	await fileAccess.mayRead(path);
	return (await readRegularFile(path)) as Buffer; // without a limit it is always the content
}

export function createFiles(beforeChange: BeforeChange = () => {}) {
	// Nothing is changed until `beforeChange` has finished, and if it throws, the operation never
	// starts. It is told only the first argument: for `rename("a", "b")` that is "a", not the
	// target.
	const change = async <T = void>(name: ServiceName, ...args: unknown[]): Promise<T> => {
		await beforeChange(name, String(args[0]));
		return call<T>(name, ...args);
	};
	const readText = async (path: string) => decoder.decode(await read(path));
	return {
		read,
		readText,
		// A file that can't be read becomes an `Error` at its own position, so that the others
		// still arrive and results match paths by index.
		readMany: (list: string[]) => Promise.all(list.map((path) => read(path).catch((error: Error) => error))),
		readJson: async (path: string) => JSON.parse(chooseFirstVersion(await readText(path))),
		// A blob is first read into memory as a whole, so `beforeChange` is asked only after that.
		write: async (path: string, content: string | Uint8Array | Blob, options?: { mode?: number; flush?: boolean }) =>
			change(
				"files.write",
				path,
				content instanceof Blob ? new Uint8Array(await content.arrayBuffer()) : content,
				options?.mode,
				options?.flush,
			),
		exists: (path: string) => call<boolean>("files.exists", path),
		stat: (path: string) => call("files.stat", path),
		getTags: (paths: string[]) => call<(string | null)[]>("files.getTags", paths),
		list: async (folder: string, most?: number) => readEntries(await call<string>("files.list", folder, most)),
		listTree: async (
			folder: string,
			linkedFolders: string[] = [],
			onUnreadable?: (folder: string) => void,
			shallowExtensions: string[] = [],
		) => readFileTree(await call<FileTree>("files.listTree", folder, linkedFolders, shallowExtensions), onUnreadable),
		// Splitting an empty answer gives `[""]`, so without the filter a folder without
		// subfolders would seem to have one with an empty name.
		listFolders: async (folder: string, excludedExtensions: string[] = []) =>
			(await call<string>("files.listFolders", folder, excludedExtensions)).split("//").filter(Boolean),
		findHidden: (folder: string, extensions: string[]) => call<string[]>("files.findHidden", folder, extensions),
		flush: (paths: string[]) => call<void>("files.flush", paths),
		claim: (path: string, content: string) => change<boolean>("files.claim", path, content),
		createFolder: (path: string) => change("files.createFolder", path),
		copy: (from: string, to: string) => change("files.copy", from, to),
		move: (from: string, to: string) => change("files.move", from, to),
		rename: (from: string, to: string, seen?: SeenFile) => change<boolean>("files.rename", from, to, seen),
		link: (from: string, to: string) => change("files.link", from, to),
		remove: (path: string) => change("files.remove", path),
		removeTree: (path: string, root: string) => change("files.removeTree", path, root),
		glob: (patterns: string | string[], options: GlobOptions = {}) => call("files.glob", [patterns].flat(), options),
		realPath: (path: string) => call<string>("files.realPath", path),
		existsSync,
		// Unlike a missing file in `existsSync`, one here throws.
		statSync: (path: string) => toStat(statSync(path)),
		// A link to a folder has `isFolder: false`, since the entry describes the link itself.
		listSync: (folder: string) =>
			readdirSync(folder, { withFileTypes: true }).map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() })),
		readTextSync: (path: string) => readFileSync(path, "utf8"),
	};
}

export const images = createImages(fileAccess);

/**
 * Creates a new hash for each input, because Node's hash objects can't be used again after
 * `digest`.
 */
const digest = (algorithm: string) => async (input: Uint8Array | string) => createHash(algorithm).update(input).digest("hex");
export const digests = { sha256: digest("sha256"), md5: digest("md5") };

type LockedWork<T> = (lock: object | null) => Promise<T>;

/** Locks as in a browser: each request waits for all earlier ones, or does without the lock. Returns a function that removes all queues. */
export function provideLocks(): () => void {
	// For each name, the end of the request that came last. The next one waits for it and takes
	// its place.
	const queues = new Map<string, Promise<unknown>>();
	const locks = {
		// The options may be left out, as in `request("a", work)`: then the second argument is the
		// work. Nothing is awaited between reading and setting the queue, so requests run in the
		// order of their calls.
		async request<T>(name: string, options: LockOptions | LockedWork<T>, work = options as LockedWork<T>): Promise<T> {
			const last = queues.get(name);
			if (last && "ifAvailable" in options) {
				return work(null);
			}
			const result = Promise.resolve(last).then(() => work({}));
			// Removes the entry only if no later request has replaced it. If B was queued while A
			// ran, the end of A leaves B's entry alone, and a third request still waits for B.
			const end = () => void (queues.get(name) === ended && queues.delete(name));
			// Fulfilled even if the work fails, so that one failure doesn't reach the requests
			// behind it. The caller still gets the error through `result`.
			const ended = result.then(end, end);
			queues.set(name, ended);
			return result;
		},
	};
	// Configurable, so that a later call can define it again.
	Object.defineProperty(globalThis, "navigator", { value: { userAgent: "", locks }, configurable: true });
	// Work that has already been queued still runs, but new requests no longer wait for it.
	return () => queues.clear();
}
