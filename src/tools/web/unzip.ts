import { createWriteStream } from "node:fs";
import { mkdir, statfs } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import * as zlib from "node:zlib";
import { type Entry, openPromise, type ZipFile } from "yauzl";
import { toFilePath } from "../assets/file-name.ts";
import { forEachPooled } from "../pool.ts";

const maxEntries = 100_000;
const maxTotalSize = 16 * 1024 ** 3;
const filesAtOnce = 8;

/** Type bits of the Unix mode, which archives keep in the upper half. */
const isLink = ({ externalFileAttributes }: Entry) => ((externalFileAttributes >>> 16) & 0o170000) === 0o120000;

/** What a Mac notes about the files that it packs: beside "wood.png" lies a "._wood.png" that is no image. */
const isNote = ({ fileName }: Entry) => /(^|\/)(__MACOSX\/|\._|\.DS_Store$)/.test(fileName);

const isFolder = ({ fileName }: Entry) => fileName.endsWith("/");

/** Failures of the disk are not the archive's. */
const refusal = (error: unknown, { fileName }: Partial<Entry> = {}) =>
	/^E[A-Z]+$/.test((error as NodeJS.ErrnoException).code ?? "")
		? error
		: new Error(`The archive is refused: ${fileName === undefined ? "" : `"${fileName.slice(0, 200)}" `}${(error as Error).message}`);

function check(entry: Entry, isValid: boolean, fault: string): void {
	if (!isValid) {
		throw refusal(new Error(fault), entry);
	}
}

/** Names, kinds, sizes and free room are looked at before the first byte is written. */
async function readEntries(list: ZipFile, folder: string): Promise<Entry[]> {
	if (list.entryCount > maxEntries) {
		throw refusal(new Error(`it names ${list.entryCount} files`));
	}
	const entries: Entry[] = [];
	let total = 0;
	try {
		// The library itself refuses absolute names and those that lead out of the folder.
		for await (const entry of list.eachEntry()) {
			if (!isNote(entry)) {
				// Git runs the hooks in any folder ".git", also in one that came with an asset.
				entry.fileName = toFilePath(entry.fileName);
				entries.push(entry);
				total += entry.uncompressedSize;
			}
		}
	} catch (error) {
		throw refusal(error);
	}
	for (const entry of entries) {
		check(entry, !isLink(entry), "is a link");
		check(entry, (entry.generalPurposeBitFlag & 1) === 0, "is encrypted");
		check(entry, entry.uncompressedSize <= maxTotalSize, "is larger than any asset");
	}
	if (total > maxTotalSize) {
		throw refusal(new Error("its files are larger than any asset"));
	}
	const { bavail, bsize } = await statfs(folder);
	if (total > bavail * bsize) {
		throw new Error("The disk has not enough space for the archive's contents");
	}
	return entries;
}

async function write(list: ZipFile, entry: Entry, path: string, signal: AbortSignal | undefined): Promise<void> {
	let sum = 0;
	async function* measure(pieces: AsyncIterable<Uint8Array>) {
		for await (const piece of pieces) {
			sum = zlib.crc32?.(piece, sum) ?? entry.crc32; // the oldest Node.js that runs the editor has none
			yield piece;
		}
	}
	try {
		// It counts the bytes against the stated size.
		await pipeline(await list.openReadStreamPromise(entry), measure, createWriteStream(path), { signal });
	} catch (error) {
		throw refusal(error, entry);
	}
	check(entry, sum >>> 0 === entry.crc32 >>> 0, "is damaged");
}

const openArchive = (path: string) =>
	openPromise(path, { autoClose: false }).catch((error) => {
		throw refusal(error);
	});

/** Of files and folders. */
export async function countEntries(archive: string): Promise<number> {
	const list = await openArchive(archive);
	list.close();
	return list.entryCount;
}

/** Returns the names of all files. A failure leaves files behind, so give it a folder of its own. */
export async function unzip(archive: string, folder: string, signal?: AbortSignal): Promise<string[]> {
	const list = await openArchive(archive);
	try {
		const entries = await readEntries(list, folder);
		const folders = new Set(entries.map((entry) => (isFolder(entry) ? entry.fileName : dirname(entry.fileName))));
		for (const name of folders) {
			await mkdir(join(folder, name), { recursive: true });
		}
		// Nothing is written any more when this has ended.
		const failures: unknown[] = [];
		const files = entries.filter((entry) => !isFolder(entry));
		await forEachPooled(files, filesAtOnce, async (entry) => {
			if (failures.length === 0) {
				await write(list, entry, join(folder, entry.fileName), signal).catch((error) => failures.push(error));
			}
		});
		if (failures.length > 0) {
			throw failures[0];
		}
		return files.map(({ fileName }) => fileName);
	} finally {
		list.close();
	}
}
