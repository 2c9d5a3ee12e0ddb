// Files for the scripts that pages start as worker threads, within the borders of the window that started them.
import { workerData } from "node:worker_threads";
import { readRegularText } from "./services/regular-file.ts";
import { writeFile } from "./services/write-file.ts";
import { Territory } from "./territory.ts";

const territory = Territory.from(workerData.territory);

export async function readText(path: string): Promise<string> {
	await territory.mayRead(path);
	return readRegularText(path);
}

/** Whole or not at all. */
export async function writeText(path: string, text: string): Promise<void> {
	await writeFile(await territory.placeToWrite(path), text);
}
