import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { projectConfiguration } from "../../tools/project-root.ts";
import { withSceneLock } from "../scene-lock.ts";
import { type MovedPath, replaceMovedPaths } from "./rewrite/replace-paths.ts";

// Where assets went that somebody has moved or renamed since the last save. The project's files learn the new paths at once, in
// the background (moves/rewrite-references.ts). Until then, this list translates old paths in a load that has
// begun, in another application, and in files that an interrupted rewriting has not reached. All windows and applications share it.

/** Old path in the project → the new one, as each move was recorded: what went on from there has a line of its own. */
type Lines = ReadonlyMap<string, string>;

const getListPath = (projectFolder: string) => paths.join(projectFolder, "assets/.assets-cache.json");

/** The list may have ten thousand lines. */
let lastRead = { path: "", version: "", lines: new Map() as Lines };

const getVersion = async (path: string) => {
	const status = await files.stat(path);
	return status ? `${status.size} ${status.modified}` : "";
};

async function readLines(projectFolder: string): Promise<Lines> {
	const path = getListPath(projectFolder);
	const version = await getVersion(path);
	if (lastRead.path !== path || lastRead.version !== version) {
		lastRead = { path, version, lines: version ? parse(await files.readText(path).catch(() => "")) : new Map() };
	}
	return lastRead.lines;
}

/** Empty when nobody can tell any more. */
function parse(text: string): Lines {
	try {
		const saved: Record<string, { newRelativePath?: unknown } | null> = JSON.parse(text);
		const lines = Object.entries(saved).map(([oldPath, moved]) => [oldPath, moved?.newRelativePath] as const);
		return new Map(lines.filter((line): line is [string, string] => typeof line[1] === "string"));
	} catch {
		return new Map();
	}
}

async function writeLines(projectFolder: string, lines: Lines): Promise<void> {
	const path = getListPath(projectFolder);
	if (lines.size > 0) {
		const record = Object.fromEntries([...lines].map(([oldPath, newRelativePath]) => [oldPath, { newRelativePath }]));
		await files.write(path, JSON.stringify(record, null, "\t"));
	} else {
		await files.remove(path).catch(() => {}); // there was none
	}
	lastRead = { path, version: await getVersion(path), lines };
}

/** Windows and applications change the list one after the other: the later one would otherwise write over the lines of the first. */
const withLock = <T>(projectFolder: string, work: () => Promise<T>): Promise<T> => withSceneLock(paths.join(projectFolder, "assets"), work);

/**
 * Runs moves of assets. They are listed before they happen, so that an interrupted editor still finds where everything went.
 * `move` answers the old paths of those that did not happen.
 */
export function recordMoves(projectFolder: string, moves: Lines, move: () => Promise<Iterable<string>>): Promise<void> {
	return withLock(projectFolder, async () => {
		const known = await readLines(projectFolder);
		await writeLines(projectFolder, new Map([...known, ...moves]));
		const failed = new Set(await move());
		if (failed.size > 0) {
			const done = [...moves].filter(([oldPath]) => !failed.has(oldPath));
			// A line counts for nothing while its asset is where it was.
			await writeLines(projectFolder, new Map([...known, ...done])).catch(() => {});
		}
	});
}

/** The lines of all moves that have happened or ended. The caller holds the lock. */
export const listRecordedMoves = (projectFolder: string): Promise<Lines> => withLock(projectFolder, () => readLines(projectFolder));

/**
 * All files of the project know of these moves. Where more has moved since, one of those files may have been on its way just when it
 * was looked for: then the next save forgets them.
 */
export function forgetMoves(projectFolder: string, moves: Lines): Promise<void> {
	return withLock(projectFolder, async () => {
		const lines = [...(await readLines(projectFolder))];
		if (lines.every(([oldPath, newPath]) => moves.get(oldPath) === newPath)) {
			await writeLines(projectFolder, new Map());
		}
	});
}

/** Where an asset went from a path on, move by move. It may have come back. */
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

/** Other assets take these names: what went on from there is found without them from now on. */
export function forgetOldPaths(projectFolder: string, isTaken: (path: string) => boolean): Promise<void> {
	return withLock(projectFolder, async () => {
		const others = (await findMovedPaths(projectFolder)).filter(([oldPath]) => !isTaken(oldPath));
		await writeLines(projectFolder, new Map(others.map(([oldPath, { newRelativePath }]) => [oldPath, newRelativePath])));
	});
}

/** Where git has renamed a scene, it leaves the folder with what it doesn't know. */
const getProof = (path: string) => (isAsset(path, "scene") ? `${path}/config.json` : path);

/** Which of many paths in the project lead to something, capitals and small letters told apart on every disk. */
export async function findPresent(projectFolder: string, wanted: Iterable<string>): Promise<(path: string) => boolean> {
	const listings = new Map<string, Promise<ReadonlySet<string>>>();
	const list = (folder: string): Promise<ReadonlySet<string>> => {
		const known = listings.get(folder);
		if (known) {
			return known;
		}
		const listing = readFolder(folder);
		listings.set(folder, listing);
		return listing;
	};
	const readFolder = async (folder: string): Promise<ReadonlySet<string>> => {
		const isThere = folder === "." || (await list(paths.dirname(folder))).has(paths.basename(folder));
		// A file has taken the folder's name, or it can't be read.
		const entries = isThere ? await files.list(paths.join(projectFolder, folder)).catch(() => []) : [];
		return new Set(entries.map(({ name }) => name));
	};
	const folders = [...new Set([...wanted].map((path) => paths.dirname(getProof(path))))];
	const found = new Map(await Promise.all(folders.map(async (folder) => [folder, await list(folder)] as const)));
	return (path) => found.get(paths.dirname(getProof(path)))?.has(paths.basename(getProof(path))) ?? false;
}

/**
 * Old and present paths of all that a file may still name by an old one. Where something lies at the old path by now, that is what
 * is meant. This looks at the disk: once for a load or a save.
 */
export async function findMovedPaths(projectFolder: string): Promise<MovedPath[]> {
	const lines = await readLines(projectFolder);
	if (lines.size === 0) {
		return [];
	}
	const isPresent = await findPresent(projectFolder, [...lines.keys(), ...lines.values()]);
	const gone = [...lines.keys()].filter((oldPath) => !isPresent(oldPath));
	return gone.flatMap((oldPath): MovedPath[] => {
		const visited = followMoves(lines, oldPath);
		// An interrupted move has left it at an earlier path.
		const newRelativePath = visited.findLast(isPresent) ?? visited.at(-1);
		return newRelativePath === undefined ? [] : [[oldPath, { newRelativePath }]];
	});
}

/** The same for the project that is open in this window. */
export async function findMovedPathsHere(): Promise<MovedPath[]> {
	const { path } = projectConfiguration;
	return path ? findMovedPaths(paths.dirname(path)) : [];
}

/**
 * Writes an asset of the open project to where it lies now, while nothing moves. Windows hear of a move only after it has happened:
 * what they write before would stay under the old name, and be missing under the new one.
 */
export async function writeAtPresentPath<T>(path: string, write: (presentPath: string) => Promise<T>): Promise<T> {
	const projectFolder = projectConfiguration.path && paths.dirname(projectConfiguration.path);
	if (!projectFolder || !paths.isInside(projectFolder, path)) {
		return write(path);
	}
	return withLock(projectFolder, async () => {
		const name = paths.relative(projectFolder, path);
		const moved = (await findMovedPaths(projectFolder)).find(([oldPath]) => oldPath === name);
		return write(moved ? paths.join(projectFolder, moved[1].newRelativePath) : path);
	});
}

/** What a file holds, with the present paths of all that it names. */
export function nameByPresentPaths<T extends PlainRecord>(record: T, moves: MovedPath[]): T {
	return moves.length > 0 ? JSON.parse(replaceMovedPaths(JSON.stringify(record), moves)) : record;
}

/** An asset of the open project, as the scene takes it over. */
export const readNamingAsset = async (path: string): Promise<PlainRecord> =>
	nameByPresentPaths(await files.readJson<PlainRecord>(path), await findMovedPathsHere());
