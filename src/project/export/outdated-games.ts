import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { PackOptions } from "korvale-editor-cli";
import { findAssetFacts } from "../../assets/index.ts";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { findScenes } from "../find-scenes.ts";
import { listFiles, mayBeUnread } from "../list-files.ts";
import { readNote, removeNote, writeNote } from "../notes.ts";
import { getExportedName, getExportFolder, getGamePath, removeExportedScene } from "./exported-scene.ts";
import { digestStates, FileStates, readRecord, type SourceStates, toState } from "./file-states.ts";

// Each export stores the state (size and date) of the files that it has read. "Play" and "Generate" export a scene again when
// this state has changed. They don't compare which file is newer, since copies, archives and git give files any date.

/** What an export has made. */
export interface ExportedGame {
	/** Textures that the export has given files of their own, below the folder of all games. */
	extracted: string[];
	mergeDecals: boolean;
	mergeGeometries: boolean;
	/** False if the export has left something out. "Generate" then exports the scene again, while "Play" uses the game as it is. */
	isComplete: boolean;
}

interface GameNote extends ExportedGame {
	/** The files of which it was made. Null: it shows edits that weren't saved, or lacks what others have saved, so a build makes it anew. */
	sources: SourceStates | null;
	/** In the project. */
	scenePath: string;
	/** Of the game itself. */
	game: number;
}

const getNoteName = (game: string) => `games/${game}`;

async function describeGame(projectFolder: string, scenePath: string, extracted: readonly string[]): Promise<number> {
	const folder = getExportFolder(projectFolder);
	const [game, data, ...textures] = await Promise.all([
		files.stat(getGamePath(projectFolder, scenePath)),
		listFiles(paths.join(folder, getExportedName(scenePath))),
		...extracted.map((name) => files.exists(paths.join(folder, name))),
	]);
	return digestStates([
		game ? toState(game) : "",
		...[...data].map(([name, info]) => `${name} ${toState(info)}`),
		String(!textures.includes(false)),
	]);
}

/** `states`: those before the scene was read, so that later changes of the files are noticed. */
export async function noteGame(scenePath: string, states: FileStates, game: ExportedGame, isAsInFiles = true): Promise<void> {
	const { projectFolder } = states;
	const note: GameNote = {
		...game,
		sources: isAsInFiles ? await states.describe(scenePath) : null,
		scenePath: paths.relative(projectFolder, scenePath),
		game: await describeGame(projectFolder, scenePath, game.extracted),
	};
	await writeNote(projectFolder, getNoteName(getExportedName(scenePath)), note);
}

/** By the names of games. */
async function readNotes(projectFolder: string): Promise<Map<string, GameNote>> {
	const entries = await listFiles(paths.join(projectFolder, temporaryDirectoryName, "games"));
	const names = [...entries.keys()].map((entry) => entry.replace(/\.json$/, ""));
	const notes = await Promise.all(names.map((name) => readNote<GameNote>(projectFolder, getNoteName(name))));
	return new Map(names.flatMap((name, index) => (notes[index] ? [[name, notes[index]]] : [])));
}

/** Removes the games of scenes that were renamed or deleted. What no export has written may be the user's own, and stays. */
export async function removeGoneGames(projectFolder: string, present: readonly string[]): Promise<void> {
	for (const [name, { scenePath }] of await readNotes(projectFolder)) {
		const path = paths.join(projectFolder, scenePath);
		if (!present.includes(path) && !mayBeUnread(path)) {
			await removeExportedScene(projectFolder, scenePath, present);
			await removeNote(projectFolder, getNoteName(name));
		}
	}
}

/** By the names of games: the scenes from which they must be made anew. */
type OutdatedGames = ReadonlyMap<string, string>;

/** The games that were outdated before the paths of moved assets were replaced in the project's files. */
let beforeRewriting: { projectFolder: string; games: OutdatedGames } | null = null;

/**
 * Replacing the paths of moved assets in files doesn't make games outdated. Call this before the first file changes, and `end`
 * after the last.
 */
export async function keepGames(projectFolder: string): Promise<{ note: FileStates["note"]; end(): Promise<void> }> {
	const states = await new FileStates(projectFolder).read();
	const games = await compareGames(states);
	beforeRewriting = { projectFolder, games };
	return {
		note: (name, info) => states.note(name, info),
		async end() {
			beforeRewriting = null;
			for (const [name, note] of await readNotes(projectFolder)) {
				if (!games.has(name) && note.sources) {
					const scenePath = paths.join(projectFolder, note.scenePath);
					const { scenes, shared } = await states.describe(scenePath);
					const game = await describeGame(projectFolder, scenePath, note.extracted);
					await writeNote(projectFolder, getNoteName(name), { ...note, sources: { ...note.sources, scenes, shared }, game });
				}
			}
		},
	};
}

/**
 * The scenes whose games are missing, or were made of other files than there are now. With options also those that are incomplete or
 * merged otherwise; options that don't mention merging leave it as it is.
 */
export async function findOutdatedGames(projectFolder: string, options?: PackOptions): Promise<OutdatedGames> {
	if (beforeRewriting?.projectFolder === projectFolder && !options) {
		return beforeRewriting.games;
	}
	return compareGames(await new FileStates(projectFolder).read(), options);
}

async function compareGames(states: FileStates, options?: PackOptions): Promise<OutdatedGames> {
	const { scenes } = await findScenes(states.projectFolder);
	const notes = await readNotes(states.projectFolder);
	// Of several with one name, the game has the first.
	const games = [...new Map(scenes.reverse().map((scenePath) => [getExportedName(scenePath), scenePath]))];
	const areOutdated = await Promise.all(games.map(([name, scenePath]) => isOutdated(states, scenePath, notes.get(name), options)));
	return new Map(games.filter((_, index) => areOutdated[index]));
}

async function isOutdated(states: FileStates, scenePath: string, note?: GameNote, options?: PackOptions): Promise<boolean> {
	const { projectFolder } = states;
	const { scenes, images } = await states.describe(scenePath);
	if (note?.sources?.scenes !== scenes || note.game !== (await describeGame(projectFolder, scenePath, note.extracted))) {
		return true;
	}
	const { mergeDecals = note.mergeDecals, mergeGeometries = note.mergeGeometries } = options ?? {};
	const isMergedOtherwise = mergeDecals !== note.mergeDecals || mergeGeometries !== note.mergeGeometries;
	if (options && (!note.isComplete || note.sources.images !== images || isMergedOtherwise)) {
		return true;
	}
	const changed = states.listChanged(note.sources);
	// A linked scene's materials have other numbers in the games of scenes that link to it, so its own game is searched.
	const parts = changed.length > 0 ? await states.findParts(scenePath) : [];
	return (await Promise.all(parts.map((part) => usesAny(getGamePath(projectFolder, part), changed)))).includes(true);
}

/** Searches the text of the game, which is a single file, since the scene's folder has one for each mesh. */
async function usesAny(gamePath: string, assets: readonly string[]): Promise<boolean> {
	const game = await files.readText(gamePath).catch(() => null);
	const isUsed = async (path: string) => {
		const key = findAssetFacts(path)!.foundBy!; // shared assets have one
		const record = await readRecord<PlainRecord>(path);
		return record?.[key] && game?.includes(`"${key}":${JSON.stringify(record[key])}`);
	};
	return game === null || (await Promise.all(assets.map(isUsed))).includes(true);
}
