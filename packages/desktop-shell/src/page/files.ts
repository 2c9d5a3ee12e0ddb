import { parseJsonFile } from "../json.ts";
import type { FileStat, FolderEntry, GlobOptions, LargeFile } from "../messages.ts";
import { fileUrl, largeFile, windowHeader, writePath } from "../urls.ts";
import { credentials } from "./bootstrap.ts";
import { type FileInfo, readEntries, readFileTree } from "./file-tree.ts";
import { maxInLink, request, requestOverHttp, requestSync } from "./link.ts";
import { fetch } from "./native-globals.ts";

const decoder = new TextDecoder();

let lastWriter = 0;

/** Streamed, each piece straight to its offset: neither side holds a second copy. */
async function readLarge(path: string): Promise<Uint8Array> {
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
		// Each read detaches the buffer: what goes on is the one that it returns.
		buffer = value.buffer;
	}
	return new Uint8Array(buffer);
}

const isLarge = (result: Uint8Array | LargeFile | Error): result is LargeFile => "large" in result;

interface Wanted {
	path: string;
	resolve(content: Uint8Array | Promise<Uint8Array>): void;
	reject(error: Error): void;
}

const wanted: Wanted[] = [];
/** From here on one message for all is quicker than one for each. */
const minBatch = 8;
/** Limits the size of one reply. */
const maxBatch = 200;

/** What is asked for at the same moment comes together. */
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
				// Copied, because the results share one buffer, and callers look at `.buffer`.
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
	/** False for one of many files that the caller is going to `flush` together. */
	flush?: boolean;
}

/** What is put together of many parts comes best as a blob, which copies none of them. */
async function write(path: string, content: string | Uint8Array | Blob, { mode, flush }: WriteOptions = {}): Promise<void> {
	if (!(content instanceof Blob) && content.length <= maxInLink) {
		return request("files.write", path, content, mode, flush);
	}
	const query = new URLSearchParams({ path, ...(mode === undefined ? {} : { mode: String(mode) }) });
	const response = await fetch(`${writePath}?${query}`, {
		method: "POST",
		headers: { [windowHeader]: credentials },
		// The browser takes it over piece by piece. A text as it is would block the page for a second.
		body: content instanceof Blob ? content : new Blob([content as BlobPart]),
	});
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
	/** Many at once in one message; one result for each file, failures do not stop the others. The contents share buffers. */
	readMany,
	readText: async (path: string): Promise<string> => decoder.decode(await read(path)),
	readJson: async <T = unknown>(path: string): Promise<T> => parseJsonFile(path, decoder.decode(await read(path))) as T,
	/** Atomic: a temporary file beside the target, then a rename. Its content is safe from a power cut. Creates no folders. */
	write,
	openWrite,
	/** Waits until a power cut can no longer take what these files hold, and which entries these folders have. */
	flush: (paths: string[]): Promise<void> => request("files.flush", paths),
	/** Writes a file that does not exist yet; false when it does. Of several who try at once, one succeeds. */
	claim: (path: string, content: string): Promise<boolean> => request("files.claim", path, content),
	exists: (path: string): Promise<boolean> => request("files.exists", path),
	stat: (path: string): Promise<FileStat | null> => request("files.stat", path),
	/** The "etag" with which each file would be loaded now: another one than before tells that it has changed. Null for none. */
	getTags: (paths: string[]): Promise<(string | null)[]> => request("files.getTags", paths),
	/** All that a folder holds, or no more than its first entries. Both come in the same order. */
	list: (folder: string, limit?: number): Promise<FolderEntry[]> => request("files.list", folder, limit).then(readEntries),
	/**
	 * All files below a folder by their names in it, with size and time; hidden ones are left out with all that they hold.
	 * Links to folders are followed only directly in the folder, and only those named in `linkedFolders`.
	 */
	listTree: async (folder: string, linkedFolders: readonly string[] = []): Promise<Map<string, FileInfo>> =>
		readFileTree(await requestOverHttp("files.listTree", folder, linkedFolders)),
	/**
	 * All folders below one by their names in it, each behind the folder that holds it. Hidden ones and those with one of
	 * `excludedExtensions` (lower case) are left out with all that they hold.
	 */
	async listFolders(folder: string, excludedExtensions: readonly string[] = []): Promise<string[]> {
		const names = await request("files.listFolders", folder, excludedExtensions);
		return names === "" ? [] : names.split("//");
	},
	/** Hidden files and folders below one that have one of these extensions, by their names in it. */
	findHidden: (folder: string, extensions: readonly string[]): Promise<string[]> => request("files.findHidden", folder, extensions),
	/** With its parents. */
	createFolder: (path: string): Promise<void> => request("files.createFolder", path),
	/** A file or a whole folder; overwrites. */
	copy: (from: string, to: string): Promise<void> => request("files.copy", from, to),
	/** Never overwrites. */
	move: (from: string, to: string): Promise<void> => request("files.move", from, to),
	rename: (from: string, to: string): Promise<void> => request("files.rename", from, to),
	/** A second name for a file; on disks that know none, a copy. */
	link: (from: string, to: string): Promise<void> => request("files.link", from, to),
	/** A file. */
	remove: (path: string): Promise<void> => request("files.remove", path),
	/** Strictly below `root`; never follows links. */
	removeTree: (path: string, root: string): Promise<void> => request("files.removeTree", path, root),
	glob: (pattern: string | string[], options: GlobOptions = {}): Promise<string[]> => request("files.glob", [pattern].flat(), options),
	/** The links of the nearest existing parent are resolved. */
	realPath: (path: string): Promise<string> => request("files.realPath", path),
	existsSync: (path: string): boolean => requestSync("files.exists", path),
	statSync: (path: string): FileStat | null => requestSync("files.stat", path),
	listSync: (folder: string): FolderEntry[] => readEntries(requestSync("files.list", folder)),
	readTextSync: (path: string): string => requestSync("files.readText", path),
};
