import { randomUUID } from "node:crypto";
import { constants, createWriteStream, promises as fs, renameSync, type Stats, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { readRegularText } from "./regular-file.ts";

/** A name beside the target, so that the final rename stays on one disk. A character may take three of its 255 bytes. */
const temporaryName = (path: string) => join(dirname(path), `.${basename(path).slice(0, 50)}.${randomUUID().slice(0, 8)}.tmp`);

/** Writes beside the target, then renames: a write that fails, or a crash, leaves the old file whole. */
async function replaceFile(
	path: string,
	mode: number | undefined,
	write: (temporary: string, mode: number) => Promise<void>,
	rename: (temporary: string, target: string) => void | Promise<void> = fs.rename,
) {
	// A link stays a link: the file behind it is replaced.
	const target = await fs.realpath(path).catch(() => path);
	const previous = await fs.stat(target).catch(() => undefined);
	if (previous?.isDirectory()) {
		throw Object.assign(new Error(`${path} is a folder.`), { code: "EISDIR" });
	}
	const temporary = temporaryName(target);
	const finalMode = mode ?? (previous ? previous.mode & 0o777 : 0o666);
	try {
		await write(temporary, finalMode);
		if (mode !== undefined || previous) {
			await fs.chmod(temporary, finalMode);
		}
		if (previous && process.getuid?.() === 0 && previous.uid !== 0) {
			// Its user would otherwise be locked out of his own file.
			await fs.chown(temporary, previous.uid, previous.gid);
		}
		await rename(temporary, target);
	} catch (error) {
		await fs.rm(temporary, { force: true });
		if (error instanceof Error) {
			// Nobody knows the other name.
			error.message = error.message.replaceAll(temporary, target);
		}
		throw error;
	}
}

/**
 * A computer that loses its power would otherwise keep the names of files written in the last half minute, but nothing in
 * them. Who writes thousands flushes them together.
 */
export function writeFile(path: string, content: string | Uint8Array, mode?: number, flush = true): Promise<void> {
	return replaceFile(path, mode, (temporary, finalMode) => fs.writeFile(temporary, content, { mode: finalMode, flag: "wx", flush }));
}

export function writeStream(path: string, content: Readable, mode?: number): Promise<void> {
	return replaceFile(path, mode, (temporary, finalMode) =>
		pipeline(content, createWriteStream(temporary, { mode: finalMode, flags: "wx", flush: true })),
	);
}

export function copyFile(from: string, to: string): Promise<void> {
	return replaceFile(to, undefined, (temporary) => fs.copyFile(from, temporary, constants.COPYFILE_EXCL));
}

export interface ChangedText {
	before: string;
	after: string;
	/** How the file lies there now. */
	info: { size: number; modified: number };
}

/** Somebody else has written the file meanwhile. */
class NewerFileError extends Error {}

const isSame = (a: Stats, b: Stats) => a.ino === b.ino && a.size === b.size && a.mtimeMs === b.mtimeMs;

/**
 * Changes a text of which others may write a new version at any time: it replaces only the version that it was made of, and begins
 * anew with a newer one. Returns what the file said before and after; null when there was nothing to change.
 */
export async function changeText(path: string, change: (text: string) => string): Promise<ChangedText | null> {
	for (;;) {
		const previous = await fs.stat(path);
		const before = await readRegularText(path);
		const after = change(before);
		if (after === before) {
			return null;
		}
		let written: Stats | undefined;
		const write = (temporary: string, mode: number) => fs.writeFile(temporary, after, { mode, flag: "wx", flush: true });
		try {
			// In one go: nobody comes between the look and the new name.
			await replaceFile(path, undefined, write, (temporary, target) => {
				if (!isSame(previous, statSync(target))) {
					throw new NewerFileError();
				}
				renameSync(temporary, target);
				written = statSync(target);
			});
			const { size, mtimeMs: modified } = written!; // the file was replaced
			return { before, after, info: { size, modified } };
		} catch (error) {
			if (!(error instanceof NewerFileError)) {
				throw error;
			}
		}
	}
}
