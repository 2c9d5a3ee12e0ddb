import { createHash } from "node:crypto";
import { createReadStream, createWriteStream, existsSync, promises as fs } from "node:fs";
import { dirname, join, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import { patiently } from "desktop-shell/patiently";
import { listFiles } from "desktop-shell/read-folder";
import type { Staging } from "./tasks.ts";

// Brings the files of a hidden folder into their own: all of them, or none. A journal names what goes where before anything
// moves, so that a later start can take back what an end in the middle has left.

/** In the hidden folder: what is going to move, and the versions that it replaces. */
const stagedFiles = "files";
const previousFiles = "former";
const journalName = "journal.json";

/** How a new file lies on the disk, by its name. */
type Journal = Record<string, { size: number; modified: number; isReplaced: boolean }>;

/** The resolved path of an entry that is to change. Fails when it is none of the window's business. */
type ResolvePath = (path: string) => Promise<string>;

async function listInOrder(folder: string): Promise<string[]> {
	// Materials come last: they name textures.
	const isMaterial = (name: string) => Number(name.endsWith(".material"));
	return (await listFiles(folder)).sort((a, b) => isMaterial(a) - isMaterial(b));
}

async function digestFile(path: string): Promise<string> {
	const digest = createHash("sha256");
	await pipeline(createReadStream(path), digest);
	return digest.digest("hex");
}

/** Virus scanners take long for large files that have just come from the web. In milliseconds. */
const patience = 30_000;

const rename = (from: string, to: string): Promise<void> => patiently(() => fs.rename(from, to), patience);
const remove = (path: string): Promise<void> => patiently(() => fs.rm(path, { recursive: true, force: true }), patience);

const stat = (path: string) => fs.stat(path).catch(() => null);

async function isSame(a: string, b: string): Promise<boolean> {
	return (await fs.stat(a)).size === (await fs.stat(b)).size && (await digestFile(a)) === (await digestFile(b));
}

/** Another name for the same file takes neither time nor space. Not every disk knows such names. */
const keep = (from: string, to: string) => fs.link(from, to).catch(() => pipeline(createReadStream(from), createWriteStream(to)));

/** Returns which files get other bytes. What is the same stays as it is. */
export async function prepareMove({ staging, target }: Staging, resolvePath: ResolvePath): Promise<string[]> {
	if (!existsSync(target)) {
		return [];
	}
	const journal: Journal = {};
	const replaced: string[] = [];
	for (const name of await listInOrder(join(staging, stagedFiles))) {
		const file = join(staging, stagedFiles, name);
		const path = await resolvePath(join(target, name));
		const isReplaced = existsSync(path);
		if (isReplaced && (await isSame(file, path))) {
			await fs.unlink(file);
			continue;
		}
		if (isReplaced) {
			const previous = join(staging, previousFiles, name);
			await fs.mkdir(dirname(previous), { recursive: true });
			await keep(path, previous);
			replaced.push(path.replaceAll(sep, "/"));
		}
		const { size, mtimeMs } = await fs.stat(file);
		journal[name] = { size, modified: mtimeMs, isReplaced };
	}
	const path = join(staging, journalName);
	await fs.writeFile(`${path}.part`, JSON.stringify(journal));
	await rename(`${path}.part`, path);
	return replaced;
}

export async function move({ staging, target }: Staging, resolvePath: ResolvePath): Promise<void> {
	const files = join(staging, stagedFiles);
	if (!existsSync(target)) {
		await rename(files, target);
		return;
	}
	for (const name of await listInOrder(files)) {
		const path = await resolvePath(join(target, name));
		await fs.mkdir(dirname(path), { recursive: true });
		await rename(join(files, name), path);
	}
	// From here on it has happened.
	await remove(join(staging, journalName));
}

async function takeBack({ staging, target }: Staging, resolvePath: ResolvePath): Promise<void> {
	const journal: Journal = JSON.parse(await fs.readFile(join(staging, journalName), "utf8"));
	for (const [name, { size, modified, isReplaced }] of Object.entries(journal)) {
		const path = await resolvePath(join(target, name));
		const now = await stat(path);
		// Files that were changed since then belong to the user or another program.
		const isOurs = now?.size === size && now.mtimeMs === modified;
		const previous = await resolvePath(join(staging, previousFiles, name)); // a stranger's project can bring a link to the user's files
		if (isReplaced && (!now || isOurs) && existsSync(previous)) {
			await rename(previous, path);
		} else if (!isReplaced && isOurs) {
			await fs.unlink(path);
			await fs.rmdir(dirname(path)).catch(() => {}); // only when nothing else is in it
		}
	}
}

/** Takes back a move that hasn't come to its end, and leaves nothing behind. */
export async function clear(staging: Staging, resolvePath: ResolvePath): Promise<void> {
	const folder = await resolvePath(staging.staging);
	if (existsSync(join(folder, journalName))) {
		await takeBack(staging, resolvePath);
	}
	await remove(folder);
	// The service's own folder, when this was its first import and nothing came of it.
	await fs.rmdir(dirname(folder)).catch(() => {}); // only when nothing else is in it
}
