import { application, type FileInfo, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { PackOptions } from "korvale-editor-cli";
import { isAsset } from "../../assets/index.ts";
import { digestText } from "../../tools/digest.ts";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { listMaterialFiles } from "../material-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { findScenes } from "../pack/find-scenes.ts";
import { standingFiles } from "../scene-folder.ts";
import { type ExportedScene, getExportedName, getExportFolder, getGamePath, removeExportedScene } from "./exported-scene.ts";
import { listFiles } from "./files.ts";

// Each export notes the state of the files of which it has made its game. "Play" and "Generate" make a game anew when they find
// another state. They don't ask what is newer: copies, archives and git give files any date.

/** The states are sizes and dates without paths, so that a move changes nothing. */
interface GameNote {
	/** In the project. */
	scenePath: string;
	/** Of the scene and those that it links to. */
	scenes: number;
	/** Of each file from which scenes take materials, effects and menus. */
	shared: string[];
	/** Of all images: generated games know their sizes. */
	images: number;
	/** Of the game itself. */
	game: number;
	/** Textures that the export has given files of their own, below the folder of all games. */
	extracted: string[];
	merging: string;
	/** The console has named what is missing. "Generate" tries again, but no game waits for that. */
	isComplete: boolean;
}

const getNotesFolder = (projectFolder: string) => paths.join(projectFolder, temporaryDirectoryName, "games");
const getNotePath = (projectFolder: string, name: string) => paths.join(getNotesFolder(projectFolder), `${name}.json`);
const readRecord = <T>(path: string) => files.readJson<T | null>(path).catch(() => null);
const toState = ({ size, modified }: FileInfo) => `${size} ${modified}`;
const digestStates = (states: Iterable<string>) => digestText([...states].sort().join("\n"));

/** What games are made of: the state of all files that count, by their paths in the project. */
export class GameSources {
	private readonly _scenes = new Map<string, Map<string, string>>();
	private readonly _shared = new Map<string, string>();
	private readonly _images = new Map<string, string>();

	constructor(readonly projectFolder: string) {}

	async read(): Promise<this> {
		const [assets, materials] = await Promise.all([
			listFiles(paths.join(this.projectFolder, "assets")),
			listMaterialFiles(this.projectFolder),
		]);
		for (const [name, info] of assets) {
			this.note(`assets/${name}`, info);
		}
		// Scenes use material files wherever they lie in the project.
		const outside = materials.filter((name) => !name.startsWith("assets/"));
		const states = await Promise.all(outside.map((name) => files.stat(paths.join(this.projectFolder, name))));
		for (const [index, state] of states.entries()) {
			if (state) {
				this.note(outside[index]!, state);
			}
		}
		return this;
	}

	note(name: string, info: FileInfo): void {
		const [, scene, file] = /^(.*?\.scene)\/(.*)$/i.exec(name) ?? [];
		if (scene && file) {
			if (!standingFiles.has(file)) {
				this._scenes.set(scene, (this._scenes.get(scene) ?? new Map<string, string>()).set(file, toState(info)));
			}
		} else if (isAsset(name, "material", "nodeParticleSystemSet", "gui")) {
			this._shared.set(name, toState(info));
		} else if (isAsset(name, "image", "bitmap")) {
			this._images.set(name, toState(info));
		}
	}

	async describe(scenePath: string): Promise<Pick<GameNote, "scenes" | "shared" | "images">> {
		const parts = (await this.findParts(scenePath)).map((part) =>
			digestStates([...(this._scenes.get(part) ?? [])].map(([file, state]) => `${file} ${state}`)),
		);
		return {
			scenes: digestStates([application.version, ...parts.map(String)]),
			shared: [...new Set(this._shared.values())],
			images: digestStates(this._images.values()),
		};
	}

	/** A scene, and those that it links to, which may link on. */
	async findParts(scenePath: string): Promise<string[]> {
		const moves = await findMovedPaths(this.projectFolder);
		const parts = new Set([paths.relative(this.projectFolder, scenePath)]);
		// Also over those that are found meanwhile.
		for (const part of parts) {
			const links = [...(this._scenes.get(part)?.keys() ?? [])].filter((file) => file.startsWith("sceneLinks/"));
			for (const link of await Promise.all(links.map((file) => readRecord<PlainRecord>(paths.join(this.projectFolder, part, file))))) {
				parts.add(replaceMovedPaths(String(link?._relativePath), moves));
			}
		}
		return [...parts];
	}

	/** Those that scenes may share, and that were not there in this state when a game was made. */
	listChanged({ shared }: GameNote): string[] {
		const known = new Set(shared);
		return [...this._shared].filter(([, state]) => !known.has(state)).map(([name]) => paths.join(this.projectFolder, name));
	}
}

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

const describeMerging = ({ mergeDecals, mergeGeometries }: PackOptions) =>
	`${mergeDecals ? "decals" : ""}${mergeGeometries ? "geometries" : ""}`;

/** `sources`: read before the export began. What has changed since then is not in the game. */
export async function noteGame(
	{ projectFolder, scenePath, name }: ExportedScene,
	sources: GameSources,
	extracted: string[],
	{ isComplete, ...merging }: PackOptions & { isComplete: boolean },
): Promise<void> {
	const note: GameNote = {
		scenePath: paths.relative(projectFolder, scenePath),
		...(await sources.describe(scenePath)),
		game: await describeGame(projectFolder, scenePath, extracted),
		extracted,
		merging: describeMerging(merging),
		isComplete,
	};
	await writeNote(projectFolder, name, note);
}

async function writeNote(projectFolder: string, name: string, note: GameNote): Promise<void> {
	await files.createFolder(getNotesFolder(projectFolder));
	await files.write(getNotePath(projectFolder, name), JSON.stringify(note));
}

/** By the names of games. */
async function readNotes(projectFolder: string): Promise<Map<string, GameNote>> {
	const names = [...(await listFiles(getNotesFolder(projectFolder))).keys()].map((file) => file.replace(/\.json$/, ""));
	const notes = await Promise.all(names.map((name) => readRecord<GameNote>(getNotePath(projectFolder, name))));
	return new Map(names.flatMap((name, index) => (notes[index] ? [[name, notes[index]]] : [])));
}

/** Removes the games of scenes that were renamed or deleted. What no export has written may be the user's own, and stays. */
export async function removeGoneGames(projectFolder: string, present: readonly string[]): Promise<void> {
	for (const [name, { scenePath }] of await readNotes(projectFolder)) {
		if (!present.includes(paths.join(projectFolder, scenePath))) {
			await removeExportedScene(projectFolder, scenePath, present);
			await forgetGame(projectFolder, name);
		}
	}
}

/** The game lacks something that its files hold: it is outdated from the beginning. */
export async function forgetGame(projectFolder: string, name: string): Promise<void> {
	const path = getNotePath(projectFolder, name);
	if (await files.exists(path)) {
		await files.remove(path);
	}
}

/** By the names of games: the scenes from which they must be made anew. */
type OutdatedGames = ReadonlyMap<string, string>;

/** What was outdated before files began to learn new paths. */
let beforeRewriting: { projectFolder: string; games: OutdatedGames } | null = null;

/** Files that learn new paths say the same as before: games that were up to date stay so. Call it before the first file. */
export async function keepGames(projectFolder: string): Promise<{ note: GameSources["note"]; end(): Promise<void> }> {
	const sources = await new GameSources(projectFolder).read();
	const games = await compareGames(sources);
	const notes = await readNotes(projectFolder);
	beforeRewriting = { projectFolder, games };
	return {
		note: (name, info) => sources.note(name, info),
		async end() {
			beforeRewriting = null;
			const present = await readNotes(projectFolder);
			for (const [name, note] of notes) {
				// One that was made meanwhile has a note of its own.
				if (!games.has(name) && JSON.stringify(present.get(name)) === JSON.stringify(note)) {
					const scenePath = paths.join(projectFolder, note.scenePath);
					const { scenes, shared } = await sources.describe(scenePath);
					await writeNote(projectFolder, name, {
						...note,
						scenes,
						shared,
						game: await describeGame(projectFolder, scenePath, note.extracted),
					});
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
	return compareGames(await new GameSources(projectFolder).read(), options);
}

async function compareGames(sources: GameSources, options?: PackOptions): Promise<OutdatedGames> {
	const { scenes } = await findScenes(sources.projectFolder);
	// Of several with one name, the game has the first.
	const games = [...new Map(scenes.reverse().map((scenePath) => [getExportedName(scenePath), scenePath]))];
	const areOutdated = await Promise.all(games.map(([name, scenePath]) => isOutdated(sources, name, scenePath, options)));
	return new Map(games.filter((_, index) => areOutdated[index]));
}

async function isOutdated(sources: GameSources, name: string, scenePath: string, options?: PackOptions): Promise<boolean> {
	const { projectFolder } = sources;
	const note = await readRecord<GameNote>(getNotePath(projectFolder, name));
	if (!note) {
		return true;
	}
	const { scenes, images } = await sources.describe(scenePath);
	const isMergedOtherwise = options?.mergeDecals !== undefined || options?.mergeGeometries !== undefined;
	if (
		note.scenes !== scenes ||
		note.game !== (await describeGame(projectFolder, scenePath, note.extracted)) ||
		(options && (!note.isComplete || note.images !== images || (isMergedOtherwise && note.merging !== describeMerging(options))))
	) {
		return true;
	}
	const changed = sources.listChanged(note);
	// Each part is asked by its own game: in those of others its materials have other numbers.
	const parts = changed.length > 0 ? await sources.findParts(scenePath) : [];
	return (await Promise.all(parts.map((part) => usesAny(getGamePath(projectFolder, part), changed)))).includes(true);
}

/** A game knows best what it was made of: in the scene's folder each mesh has a file. */
async function usesAny(gamePath: string, assets: readonly string[]): Promise<boolean> {
	const game = await readRecord<PlainRecord>(gamePath);
	const { materials = [], multiMaterials = [], guis = [], meshes = [] } = game ?? {};
	const used = new Set([
		...[...materials, ...multiMaterials, ...guis].map(({ uniqueId }: PlainRecord) => uniqueId),
		...meshes.flatMap(({ nodeParticleSystemSet }: PlainRecord) => nodeParticleSystemSet?.id ?? []),
	]);
	const records = await Promise.all(assets.map((path) => readRecord<PlainRecord>(path)));
	return !game || records.some((record) => used.has(record?.uniqueId) || used.has(record?.id));
}
