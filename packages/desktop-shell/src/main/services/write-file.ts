import { randomUUID } from "node:crypto";
import { constants, createReadStream, createWriteStream, promises as fs, renameSync, type Stats, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { followLinks } from "../file-access.ts";
import { patiently } from "./patiently.ts";
import { readRegularText } from "./regular-file.ts";

/** A name for a temporary file beside the target, so that it can be renamed. A character may take three of the 255 bytes of a name. */
const temporaryName = (path: string) => join(dirname(path), `.${basename(path).slice(0, 50)}.${randomUUID().slice(0, 8)}.tmp`);

/** Some disks know no rights of single files, such as a Windows drive in WSL or a network place. They decide who may write anyway. */
function ignoreMissingRights(error: NodeJS.ErrnoException): void {
	if (error.code !== "EPERM" && error.code !== "ENOTSUP") {
		throw error;
	}
}

/** Fails if the target exists. */
export async function copyContent(from: string, to: string): Promise<void> {
	try {
		await fs.copyFile(from, to, constants.COPYFILE_EXCL);
	} catch (error) {
		// It also copies the rights.
		ignoreMissingRights(error as NodeJS.ErrnoException);
		await pipeline(createReadStream(from), createWriteStream(to, { flags: "wx" }));
	}
}

/**
 * Writes a temporary file beside the target, then renames it: if the write fails, or the application crashes, the old file stays
 * intact.
 */
async function replaceFile(
	path: string,
	mode: number | undefined,
	write: (temporary: string, mode: number) => Promise<void>,
	rename: (temporary: string, target: string) => void | Promise<void> = fs.rename,
) {
	// If the path is a link, its target is replaced.
	const target = await followLinks(path).catch(() => path);
	const previous = await fs.stat(target).catch(() => undefined);
	if (previous?.isDirectory()) {
		throw Object.assign(new Error(`${path} is a folder.`), { code: "EISDIR" });
	}
	const temporary = temporaryName(target);
	const finalMode = mode ?? (previous ? previous.mode & 0o777 : 0o666);
	try {
		await write(temporary, finalMode);
		if (mode !== undefined) {
			await fs.chmod(temporary, mode);
		} else if (previous) {
			await fs.chmod(temporary, finalMode).catch(ignoreMissingRights);
		}
		if (previous && process.getuid?.() === 0 && previous.uid !== 0) {
			// Otherwise, the user could lose access to the file.
			await fs.chown(temporary, previous.uid, previous.gid);
		}
		await patiently(() => rename(temporary, target));
	} catch (error) {
		await fs.rm(temporary, { force: true });
		if (error instanceof Error) {
			// The temporary name would mean nothing to the user.
			error.message = error.message.replaceAll(temporary, target);
		}
		throw error;
	}
}

/**
 * After a power failure, files that were written in the last half minute could otherwise be empty. Callers that write thousands
 * of files flush them together.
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
	return replaceFile(to, undefined, async (temporary) => {
		await copyContent(from, temporary);
		const { mode } = await fs.stat(temporary);
		if (!(mode & constants.S_IWUSR)) {
			await fs.chmod(temporary, mode | constants.S_IWUSR).catch(ignoreMissingRights);
		}
	});
}

export interface ChangedText {
	before: string;
	after: string;
	/** The current state of the file. */
	info: { size: number; modified: number };
}

/** Another program has written the file meanwhile. */
class NewerFileError extends Error {}

const isSame = (a: Stats, b: Stats) => a.ino === b.ino && a.size === b.size && a.mtimeMs === b.mtimeMs;

/**
 * Changes a file that other programs may write at any time: only replaces the version that was read, and starts again if there is
 * a newer one. Returns the content before and after; null when there was nothing to change.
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
			// Synchronous, so that there is no time for others between the check and the rename.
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
