import { chooseFirstVersion, parseJsonFile } from "../json.ts";
import type { FileStat, FolderEntry, GlobOptions, LargeFile, SeenFile } from "../messages.ts";
import { fileUrl, largeFile, windowHeader, writePath } from "../urls.ts";
import { credentials } from "./bootstrap.ts";
import { type FileInfo, readEntries, readFileTree } from "./file-tree.ts";
import { maxInLink, repeat, request, requestOverHttp, requestSync } from "./link.ts";

const decoder = new TextDecoder();

/** The browser's own, which takes URLs as they are: see file-urls.ts. */
const { fetch } = globalThis;

let lastWriter = 0;

/** Streams the file directly into one buffer, so that neither side needs a second copy. */
async function stream(path: string): Promise<Uint8Array> {
	const response = await fetch(fileUrl(path), { cache: "no-store" });
	if (!response.ok || !response.body) {
		throw new Error(`${path} could not be read (${response.status}).`);
	}
	const size = Number(response.headers.get("content-length"));
	const reader = response.body.getReader({ mode: "byob" });
	let buffer = new ArrayBuffer(size);
	for (let offset = 0; offset < size; ) {
		const { done, value } = await reader.read(new Uint8Array(buffer, offset));
		if (done) {
			throw new Error(`${path} changed while it was read.`);
		}
		offset += value.length;
		// Each read detaches the buffer, and returns a new one for the same memory.
		buffer = value.buffer;
	}
	return new Uint8Array(buffer);
}

const readLarge = (path: string) => repeat(() => stream(path));

const isLarge = (result: Uint8Array | LargeFile | Error): result is LargeFile => "large" in result;

interface Wanted {
	path: string;
	resolve(content: Uint8Array | Promise<Uint8Array>): void;
	reject(error: Error): void;
}

const wanted: Wanted[] = [];
/** From this number on, one message for all files is faster than one for each. */
const minBatch = 8;
/** Limits the size of one reply. */
const maxBatch = 200;

/** Files that are requested at the same moment are read together. */
function read(path: string): Promise<Uint8Array> {
	if (wanted.length === 0) {
		queueMicrotask(readWanted);
	}
	return new Promise((resolve, reject) => wanted.push({ path, resolve, reject }));
}

function readWanted(): void {
	const batch = wanted.splice(0, maxBatch);
	if (wanted.length > 0) {
		queueMicrotask(readWanted);
	}
	if (batch.length < minBatch) {
		for (const { path, resolve, reject } of batch) {
			request("files.read", path).then((result) => resolve(isLarge(result) ? readLarge(path) : result), reject);
		}
		return;
	}
	readMany(batch.map(({ path }) => path)).then(
		(contents) => {
			for (const [index, { resolve, reject }] of batch.entries()) {
				const content = contents[index]!;
				// Copied, because the results share one buffer, and callers use `.buffer`.
				content instanceof Error ? reject(content) : resolve(new Uint8Array(content));
			}
		},
		(error) => {
			for (const { reject } of batch) {
				reject(error);
			}
		},
	);
}

async function readMany(paths: string[]): Promise<(Uint8Array | Error)[]> {
	const results = await requestOverHttp("files.readMany", paths);
	return Promise.all(results.map((result, index) => (isLarge(result) ? readLarge(paths[index]!).catch((error: Error) => error) : result)));
}

interface WriteOptions {
	mode?: number;
	/** False for one of many files for which the caller will call `flush` once. */
	flush?: boolean;
}

/** Content that consists of many parts should be passed as a blob, which doesn't copy them. */
async function write(path: string, content: string | Uint8Array | Blob, { mode, flush }: WriteOptions = {}): Promise<void> {
	if (!(content instanceof Blob) && content.length <= maxInLink) {
		return request("files.write", path, content, mode, flush);
	}
	const query = new URLSearchParams({ path, ...(mode === undefined ? {} : { mode: String(mode) }) });
	// The browser reads a blob piece by piece. A string would block the page for a second.
	const body = content instanceof Blob ? content : new Blob([content as BlobPart]);
	const headers = { [windowHeader]: credentials };
	const response = await repeat(() => fetch(`${writePath}?${query}`, { method: "POST", headers, body }));
	if (!response.ok) {
		throw new Error(await response.text());
	}
}

async function openWrite(path: string) {
	const id = ++lastWriter;
	await request("files.openWrite", id, path);
	return {
		async write(chunk: Uint8Array): Promise<void> {
			for (let offset = 0; offset < chunk.length; offset += largeFile) {
				await request("files.writeChunk", id, chunk.subarray(offset, offset + largeFile));
			}
		},
		close: (): Promise<void> => request("files.closeWrite", id),
	};
}

export const files = {
	read,
	/** Reads many files with one message. Returns a result or an error for each file. The results share buffers. */
	readMany,
	readText: async (path: string): Promise<string> => decoder.decode(await read(path)),
	/** Of two versions that git could not merge, the first one. */
	readJson: async <T = unknown>(path: string): Promise<T> => parseJsonFile(path, chooseFirstVersion(decoder.decode(await read(path)))) as T,
	/** Atomic: writes a temporary file beside the target, then renames it. The content survives a power failure. Doesn't create folders. */
	write,
	openWrite,
	/** Resolves when the content of these files, and the entries of these folders, would survive a power failure. */
	flush: (paths: string[]): Promise<void> => request("files.flush", paths),
	/** Writes a file only if it doesn't exist yet; otherwise returns false. If several callers try at once, one succeeds. */
	claim: (path: string, content: string): Promise<boolean> => request("files.claim", path, content),
	exists: (path: string): Promise<boolean> => request("files.exists", path),
	stat: (path: string): Promise<FileStat | null> => request("files.stat", path),
	/** The current "etag" of each file, which changes with its content. Null for missing files. */
	getTags: (paths: string[]): Promise<(string | null)[]> => request("files.getTags", paths),
	/** All entries of a folder, or the first `limit` of them. The order is the same in both cases. */
	list: (folder: string, limit?: number): Promise<FolderEntry[]> => request("files.list", folder, limit).then(readEntries),
	/**
	 * All files below a folder: relative path → size and time. Leaves out hidden files and folders. Links to folders are only
	 * followed directly in the folder, and only if they are in `linkedFolders`. Below folders with one of `shallowExtensions` (lower case),
	 * subfolders are left out.
	 */
	listTree: async (
		folder: string,
		linkedFolders: readonly string[] = [],
		onUnreadable?: (folder: string) => void,
		shallowExtensions: readonly string[] = [],
	): Promise<Map<string, FileInfo>> =>
		readFileTree(await requestOverHttp("files.listTree", folder, linkedFolders, shallowExtensions), onUnreadable),
	/**
	 * The relative paths of all folders below a folder, parents first. Leaves out hidden folders and those with one of
	 * `excludedExtensions` (lower case), including everything below them.
	 */
	async listFolders(folder: string, excludedExtensions: readonly string[] = []): Promise<string[]> {
		const names = await request("files.listFolders", folder, excludedExtensions);
		return names === "" ? [] : names.split("//");
	},
	/** The relative paths of hidden files and folders with one of these extensions. */
	findHidden: (folder: string, extensions: readonly string[]): Promise<string[]> => request("files.findHidden", folder, extensions),
	/** Also creates missing parents. */
	createFolder: (path: string): Promise<void> => request("files.createFolder", path),
	/** Copies a file or a whole folder. Overwrites existing files. */
	copy: (from: string, to: string): Promise<void> => request("files.copy", from, to),
	/** Fails if the target exists. */
	move: (from: string, to: string): Promise<void> => request("files.move", from, to),
	/** With `seen`, only if that file is still as it was seen, or gone. Returns whether it was. */
	rename: (from: string, to: string, seen?: SeenFile): Promise<boolean> => request("files.rename", from, to, seen),
	/** Creates a hard link, or a copy on disks without hard links. */
	link: (from: string, to: string): Promise<void> => request("files.link", from, to),
	/** Only removes files. */
	remove: (path: string): Promise<void> => request("files.remove", path),
	/** The path must be below `root`. Never follows links. */
	removeTree: (path: string, root: string): Promise<void> => request("files.removeTree", path, root),
	glob: (pattern: string | string[], options: GlobOptions = {}): Promise<string[]> => request("files.glob", [pattern].flat(), options),
	/** If the path doesn't exist, resolves the links of its nearest existing parent. */
	realPath: (path: string): Promise<string> => request("files.realPath", path),
	existsSync: (path: string): boolean => requestSync("files.exists", path),
	statSync: (path: string): FileStat | null => requestSync("files.stat", path),
	listSync: (folder: string): FolderEntry[] => readEntries(requestSync("files.list", folder)),
	readTextSync: (path: string): string => requestSync("files.readText", path),
};
