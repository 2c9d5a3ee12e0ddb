// File access for the scripts that pages start as worker threads, with the rights of the window that has started them.
import { parentPort, workerData } from "node:worker_threads";
import { encodeFrame, largeMessage } from "../wire.ts";
import { FileAccess } from "./file-access.ts";
import { createImages } from "./services/images.ts";
import { readRegularFile, readRegularText } from "./services/regular-file.ts";
import { type ChangedText, changeText as changeFile, writeFile } from "./services/write-file.ts";

const fileAccess = FileAccess.from(workerData.fileAccess);

/** Must be loaded before any code of the project. */
export const isProjectTrusted = fileAccess.isTrusted;

/** The real path of a file that another program is going to write. Fails when the window may not write there. */
export const resolveToWrite = (path: string): Promise<string> => fileAccess.resolveToWrite(path);

/** The real path of an entry that is to be removed, renamed or replaced. */
export const resolveToChange = (path: string): Promise<string> => fileAccess.resolveToChange(path);

export const images = createImages(fileAccess);

export async function readText(path: string): Promise<string> {
	await fileAccess.mayRead(path);
	return readRegularText(path);
}

export async function readBytes(path: string): Promise<Uint8Array> {
	await fileAccess.mayRead(path);
	return (await readRegularFile(path)) as Buffer; // without a limit the whole file is read
}

export async function writeBytes(path: string, bytes: Uint8Array): Promise<void> {
	await writeFile(await resolveToWrite(path), bytes);
}

/** Replaces the text only if no other program has changed the file meanwhile. Null: there was nothing to change. */
export async function changeText(path: string, change: (text: string) => string): Promise<ChangedText | null> {
	await fileAccess.mayRead(path);
	return changeFile(await resolveToWrite(path), change);
}

/**
 * Sends the page a message of many megabytes. It is encoded here, once, and the page fetches it over HTTP, because the link would
 * block the page. The thread has to stay until the page ends it.
 */
export function postLarge(message: unknown): void {
	const frame = encodeFrame([message]);
	const bytes = typeof frame === "string" ? new TextEncoder().encode(frame) : frame;
	parentPort!.postMessage({ [largeMessage]: bytes }, [bytes.buffer]);
}
