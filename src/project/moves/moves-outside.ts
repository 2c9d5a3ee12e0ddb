import { type FileInfo, files, paths } from "desktop-shell/page";
import { findPackage } from "../../assets/index.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toState } from "../export/file-states.ts";
import { listAssets, listProjectFiles, mayBeUnread } from "../list-files.ts";
import { readNote, writeNote } from "../notes.ts";
import { recordMoves } from "./asset-moves.ts";
import type { Moves } from "./follow.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";

// File managers and scripts move assets, too, and nothing tells of it. But a moved file keeps its size and date.

const noteName = "assets";

const describe = (name: string, info: FileInfo): string => `${paths.extname(name)} ${toState(info)}`;

/** Ending, size and date, by the path in the project. A scene is known by its settings. */
async function describeAssets(projectFolder: string): Promise<Record<string, string>> {
	const found: Record<string, string> = {};
	for (const [path, info] of await listProjectFiles(projectFolder, listAssets)) {
		const name = findPackage(path) ?? path;
		if (name === path || path === `${name}/config.json`) {
			found[name] = describe(name, info);
		}
	}
	return found;
}

type State = [name: string, state: string];

/** Pairs what is gone with what is new, where there is only one of each with this key. */
function pairSingle(gone: State[], added: State[], getKey: (file: State) => string): MovedPath[] {
	const index = (files: State[]) => {
		const names = new Map<string, string | null>();
		for (const file of files) {
			names.set(getKey(file), names.has(getKey(file)) ? null : file[0]);
		}
		return names;
	};
	const news = index(added);
	return [...index(gone)].flatMap(([key, name]): MovedPath[] => (name && news.get(key) ? [[name, news.get(key)!]] : []));
}

/** Archives often unpack files of equal size and date: of those, the name tells. Others may have got new names. */
function findMoves(gone: State[], added: State[]): MovedPath[] {
	const byName = pairSingle(gone, added, ([name, state]) => `${paths.basename(name)} ${state}`);
	const known = new Set(byName.flat());
	const isOther = ([name]: State) => !known.has(name);
	return [...byName, ...pairSingle(gone.filter(isOther), added.filter(isOther), ([, state]) => state)];
}

/**
 * Adds what other programs have moved since the last call to the project's list of moves, and returns it. `savedScene` is about to be
 * written to where it was, so it has not moved.
 */
export async function recordMovesOutside(projectFolder: string, savedScene = ""): Promise<MovedPath[]> {
	try {
		const last = (await readNote<Record<string, string>>(projectFolder, noteName)) ?? {};
		const found = await describeAssets(projectFolder);
		// What lies where nobody can look isn't gone.
		const unread = Object.entries(last).filter(([name]) => mayBeUnread(paths.join(projectFolder, name)));
		const present = { ...Object.fromEntries(unread), ...found };
		const saved = paths.relative(projectFolder, savedScene);
		const gone = Object.entries(last).filter(([name]) => !Object.hasOwn(present, name) && name !== saved);
		const added = Object.entries(present).filter(([name]) => !Object.hasOwn(last, name));
		const moves = findMoves(gone, added);
		if (moves.length > 0) {
			await recordMoves(projectFolder, new Map(moves), async () => []);
		}
		await writeNote(projectFolder, noteName, present);
		return moves;
	} catch (error) {
		console.warn(`It is unknown what other programs have moved in this project: ${reasonOf(error)}`);
		return [];
	}
}

/** The editor's own moves are listed already. */
export async function noteOwnMoves(projectFolder: string, moves: Moves): Promise<void> {
	const known = await readNote<Record<string, string>>(projectFolder, noteName);
	if (known) {
		await writeNote(
			projectFolder,
			noteName,
			Object.fromEntries(Object.entries(known).map(([name, state]) => [moves.get(name) ?? name, state])),
		);
	}
}

/** A save may have written the settings by which the scene is known. */
export async function noteSavedScene(projectFolder: string, scenePath: string): Promise<void> {
	const name = paths.relative(projectFolder, scenePath);
	const known = await readNote<Record<string, string>>(projectFolder, noteName);
	const info = await files.stat(paths.join(scenePath, "config.json"));
	if (known && info && known[name] !== describe(name, info)) {
		await writeNote(projectFolder, noteName, { ...known, [name]: describe(name, info) });
	}
}
