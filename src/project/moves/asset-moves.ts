import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { projectConfiguration } from "../../tools/project-root.ts";
import { ifMissing } from "../../tools/reason.ts";
import { parseRecord } from "../load/read-files.ts";
import { readNote, writeNote } from "../notes.ts";
import { withSceneLock } from "../scene-lock.ts";
import { type MovedPath, replaceMovedPaths } from "./rewrite/replace-paths.ts";

// The list of assets that were moved or renamed since the last save, which all windows and applications share. References in the
// project's files are updated in the background (rewrite-references.ts). Until that is complete, this list translates
// old paths in what is loaded and saved.

/** Old path in the project → new path, with an entry for each move. An asset that was moved twice has two. */
type Lines = ReadonlyMap<string, string>;

export const movesName = "assets/.assets-cache.json";

const getListPath = (projectFolder: string) => paths.join(projectFolder, movesName);

/** The list may have ten thousand lines, and a rename reads it several times. */
let lastRead = { version: "", lines: new Map() as Lines };

/** Empty if there is no list, or it is damaged. */
async function readLines(projectFolder: string): Promise<Lines> {
	const path = getListPath(projectFolder);
	const version = JSON.stringify([path, await files.stat(path)]);
	if (lastRead.version !== version) {
		const saved = parseRecord(await files.readText(path).catch(ifMissing(""))) ?? {};
		const lines = Object.entries(saved).map(([oldPath, moved]) => [oldPath, moved?.newRelativePath] as const);
		lastRead = { version, lines: new Map(lines.filter((line): line is [string, string] => typeof line[1] === "string")) };
	}
	return lastRead.lines;
}

/** Moves after which all references were updated. What comes back from the trash or a backup may still name the old paths. */
const finishedNote = "finished-moves";
/** The newest. With those of years, each opening would take longer than the last. */
const maxFinished = 5000;

const readFinished = async (projectFolder: string): Promise<Lines> =>
	new Map(Object.entries((await readNote<Record<string, string>>(projectFolder, finishedNote)) ?? {}));

const noteFinished = (projectFolder: string, lines: Lines): Promise<void> =>
	writeNote(projectFolder, finishedNote, Object.fromEntries(lines)).catch(() => {}); // the disk may be read-only

async function writeLines(projectFolder: string, lines: Lines): Promise<void> {
	const path = getListPath(projectFolder);
	if (lines.size > 0) {
		const record = Object.fromEntries([...lines].map(([oldPath, newRelativePath]) => [oldPath, { newRelativePath }]));
		await files.write(path, JSON.stringify(record, null, "\t"));
	} else {
		await files.remove(path).catch(() => {}); // there was none
	}
	lastRead.version = ""; // two writes in quick succession can have the same size and date
}

/**
 * Only one window or application moves assets or changes the list at a time, since it would overwrite the changes of the others.
 */
export const withMovesLock = <T>(projectFolder: string, work: () => Promise<T>): Promise<T> =>
	withSceneLock(paths.join(projectFolder, "assets"), work);

/**
 * Runs `move`, which returns the old paths of assets that it couldn't move. The moves are listed before, so that references can
 * still be updated after a crash.
 */
export function recordMoves(projectFolder: string, moves: Lines, move: () => Promise<Iterable<string>>): Promise<void> {
	return withMovesLock(projectFolder, async () => {
		const known = await readLines(projectFolder);
		await writeLines(projectFolder, new Map([...known, ...moves]));
		const failed = new Set(await move());
		if (failed.size > 0) {
			const done = [...moves].filter(([oldPath]) => !failed.has(oldPath));
			// If this fails, the remaining entries have no effect, since their assets are still at the old paths.
			await writeLines(projectFolder, new Map([...known, ...done])).catch(() => {});
		}
	});
}

/** All entries of the list, once running moves are complete. */
export const listRecordedMoves = (projectFolder: string): Promise<Lines> => withMovesLock(projectFolder, () => readLines(projectFolder));

/**
 * Clears the list after all references were updated. If it contains other moves by now, it is kept until the next save, because a
 * file that was being moved may have been missed.
 */
export function forgetMoves(projectFolder: string, moves: Lines): Promise<void> {
	return withMovesLock(projectFolder, async () => {
		const lines = [...(await readLines(projectFolder))];
		if (lines.every(([oldPath, newPath]) => moves.get(oldPath) === newPath)) {
			const finished = [...new Map([...(await readFinished(projectFolder)), ...lines])];
			await noteFinished(projectFolder, new Map(finished.slice(-maxFinished)));
			await writeLines(projectFolder, new Map());
		}
	});
}

/** All later paths of an asset that was at this path. It may have been moved back. */
function followMoves(lines: Lines, path: string): string[] {
	const visited: string[] = [];
	for (let next = lines.get(path); next !== undefined && next !== path && !visited.includes(next); next = lines.get(next)) {
		visited.push(next);
	}
	return visited;
}

/** The new paths of moves that bring an asset back to where it was since the last save. */
export async function findReturning(projectFolder: string, moves: Lines): Promise<ReadonlySet<string>> {
	const lines = await readLines(projectFolder);
	const returning = [...moves].filter(([oldPath, newPath]) => followMoves(lines, newPath).includes(oldPath));
	return new Set(returning.map(([, newPath]) => newPath));
}

export const hasRecorded = async (projectFolder: string, isTaken: (path: string) => boolean): Promise<boolean> =>
	[...(await readLines(projectFolder)).keys()].some(isTaken);

/** Removes old paths from the list because new assets are about to use them. */
export function forgetOldPaths(projectFolder: string, isTaken: (path: string) => boolean): Promise<void> {
	return withMovesLock(projectFolder, async () => {
		const others = (await findMovedPaths(projectFolder)).filter(([oldPath]) => !isTaken(oldPath));
		await writeLines(projectFolder, new Map(others));
		const finished = [...(await readFinished(projectFolder))];
		if (finished.some(([oldPath]) => isTaken(oldPath))) {
			await noteFinished(projectFolder, new Map(finished.filter(([oldPath]) => !isTaken(oldPath))));
		}
	});
}

/** When git renames a scene, it leaves the old folder behind with the files that it doesn't track. */
const getProof = (path: string) => (isAsset(path, "scene") ? `${path}/config.json` : path);

/** Returns a function that tells whether a path exists. It is case-sensitive on every disk. */
export async function findPresent(projectFolder: string, wanted: Iterable<string>): Promise<(path: string) => boolean> {
	/** The entries of a folder, and which are folders. Null: nobody can look there, so nothing counts as gone. */
	type Entries = ReadonlyMap<string, boolean> | null;
	const listings = new Map<string, Promise<Entries>>();
	const list = (folder: string): Promise<Entries> => {
		const listing = listings.get(folder) ?? readFolder(folder);
		listings.set(folder, listing);
		return listing;
	};
	const readFolder = async (folder: string): Promise<Entries> => {
		const around = folder === "." ? new Map([[folder, true]]) : await list(paths.dirname(folder));
		if (!around?.get(paths.basename(folder))) {
			return around && new Map();
		}
		const entries = await files.list(paths.join(projectFolder, folder)).catch(() => null);
		return entries && new Map(entries.map(({ name, isFolder }) => [name, isFolder]));
	};
	const folders = [...new Set([...wanted].map((path) => paths.dirname(getProof(path))))];
	const entries = new Map(await Promise.all(folders.map(async (folder) => [folder, await list(folder)] as const)));
	return (path) => {
		const around = entries.get(paths.dirname(getProof(path)));
		return around === null || (around?.has(paths.basename(getProof(path))) ?? false);
	};
}

/**
 * The old and present paths of moved assets. If another file exists at the old path by now, references to it are correct and the
 * move is left out. This reads many folders, so call it only once for a load or save.
 */
export const findMovedPaths = async (projectFolder: string): Promise<MovedPath[]> => resolve(projectFolder, await readLines(projectFolder));

/** Also of moves that are finished: for files that may have come back since. */
export const findAllMovedPaths = async (projectFolder: string): Promise<MovedPath[]> =>
	resolve(projectFolder, new Map([...(await readFinished(projectFolder)), ...(await readLines(projectFolder))]));

/** Lists moves again that files still name, so that the next save updates these. */
export async function recallMoves(projectFolder: string, moves: ReadonlySet<MovedPath>): Promise<void> {
	if (moves.size === 0) {
		return; // most loads need no lock
	}
	await withMovesLock(projectFolder, async () => {
		const lines = await readLines(projectFolder);
		const recalled = [...moves].filter(([oldPath]) => !lines.has(oldPath));
		recalled.length > 0 && (await writeLines(projectFolder, new Map([...lines, ...recalled])));
	});
}

async function resolve(projectFolder: string, lines: Lines): Promise<MovedPath[]> {
	if (lines.size === 0) {
		return [];
	}
	const isPresent = await findPresent(projectFolder, [...lines.keys(), ...lines.values()]);
	const gone = [...lines.keys()].filter((oldPath) => !isPresent(oldPath));
	return gone.flatMap((oldPath): MovedPath[] => {
		const visited = followMoves(lines, oldPath);
		// After an interrupted move, the asset is still at an earlier path.
		const newPath = visited.findLast(isPresent) ?? visited.at(-1);
		return newPath === undefined ? [] : [[oldPath, newPath]];
	});
}

/** The same for the project that is open in this window. */
export async function findMovedPathsHere(): Promise<MovedPath[]> {
	const { path } = projectConfiguration;
	return path ? findAllMovedPaths(paths.dirname(path)) : [];
}

/**
 * Writes an asset of the open project to its present path. Windows are only notified after a move: without this, they could write
 * a new file to the old path.
 */
export async function writeAtPresentPath<T>(path: string, write: (presentPath: string) => Promise<T>): Promise<T> {
	const projectFolder = projectConfiguration.path && paths.dirname(projectConfiguration.path);
	if (!projectFolder || !paths.isInside(projectFolder, path)) {
		return write(path);
	}
	return withMovesLock(projectFolder, async () => {
		const name = paths.relative(projectFolder, path);
		const moved = (await findMovedPaths(projectFolder)).find(([oldPath]) => oldPath === name);
		return write(moved ? paths.join(projectFolder, moved[1]) : path);
	});
}

/** Replaces old paths of moved assets in a record. */
export function nameByPresentPaths<T extends PlainRecord>(record: T, moves: MovedPath[]): T {
	return moves.length > 0 ? JSON.parse(replaceMovedPaths(JSON.stringify(record), moves)) : record;
}
