// Files for the scripts that pages start as worker threads, within the borders of the window that started them.
import { workerData } from "node:worker_threads";
import { readRegularText } from "./services/regular-file.ts";
import { writeFile } from "./services/write-file.ts";
import { Territory } from "./territory.ts";

const territory = Territory.from(workerData.territory);

/** Nothing of the project may run before. */
export const isProjectTrusted = territory.isTrusted;

/** The real place of a file that somebody else is going to write. Fails when that is none of the window's business. */
export const placeToWrite = (path: string): Promise<string> => territory.placeToWrite(path);

export async function readText(path: string): Promise<string> {
	await territory.mayRead(path);
	return readRegularText(path);
}

/** Whole or not at all. */
export async function writeText(path: string, text: string): Promise<void> {
	await writeFile(await placeToWrite(path), text);
}
