import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { getExportedName, getGamePath, lacksOthersWork } from "../export/exported-scene.ts";
import { listFiles } from "../export/files.ts";
import { standingFiles } from "../scene-folder.ts";
import { findScenes } from "./find-scenes.ts";
import { describeMaterials } from "./packed-scenes.ts";

/** By the names of games: the scenes from which they must be made anew. */
type OutdatedGames = ReadonlyMap<string, string>;

let known: { projectFolder: string; games: Promise<OutdatedGames> } | null = null;
let isRewriting = false;

/** The scenes whose games are missing or older than what they were made of. */
export function findOutdatedGames(projectFolder: string): Promise<OutdatedGames> {
	if (known?.projectFolder !== projectFolder) {
		const answer = { projectFolder, games: compareTimes(projectFolder) };
		const forget = () => {
			known = known === answer && !isRewriting ? null : known;
		};
		answer.games.then(forget, forget);
		known = answer;
	}
	return known.games;
}

/**
 * Runs work that makes files newer without changing what they say: until it has ended, the answer from before it holds. It must ask
 * for that before the first file.
 */
export async function keepOutdatedGames<T>(work: () => Promise<T>): Promise<T> {
	isRewriting = true;
	try {
		return await work();
	} finally {
		isRewriting = false;
		known = null;
	}
}

async function compareTimes(projectFolder: string): Promise<OutdatedGames> {
	const [{ scenes }, sources] = await Promise.all([findScenes(projectFolder), readSources(projectFolder)]);
	// Of several with one name, the game has the first.
	const games = [...new Map(scenes.reverse().map((scenePath) => [getExportedName(scenePath), scenePath]))];
	const areOutdated = await Promise.all(
		games.map(([, scenePath]) => lacksOthersWork(scenePath) || isOutdated(projectFolder, scenePath, sources)),
	);
	return new Map(games.filter((_, index) => areOutdated[index]));
}

/** What games are made of, each with the time of its last change. */
interface Sources {
	/** By their folders. `links`: the files that name other scenes. */
	scenes: ReadonlyMap<string, { modified: number; links: readonly string[] }>;
	/** Files from which scenes take materials, effects and menus. */
	shared: ReadonlyMap<string, number>;
}

async function readSources(projectFolder: string): Promise<Sources> {
	const assets = paths.join(projectFolder, "assets");
	const [listing, materials] = await Promise.all([listFiles(assets), describeMaterials(projectFolder)]);
	const scenes = new Map<string, { modified: number; links: string[] }>();
	const shared = new Map(materials.map(([name, modified]) => [paths.join(projectFolder, name), modified]));
	for (const [name, { modified }] of listing) {
		const [, folder, file] = /^(.*?\.scene)\/(.*)$/i.exec(name) ?? [];
		if (folder && file && !standingFiles.has(file)) {
			const scenePath = paths.join(assets, folder);
			const { modified: last = 0, links = [] } = scenes.get(scenePath) ?? {};
			const link = file.startsWith("sceneLinks/") ? [paths.join(scenePath, file)] : [];
			scenes.set(scenePath, { modified: Math.max(last, modified), links: [...links, ...link] });
		} else if (!folder && isAsset(name, "material", "nodeParticleSystemSet", "gui")) {
			shared.set(paths.join(assets, name), modified);
		}
	}
	for (const [scenePath, scene] of scenes) {
		// Objects that were removed leave no other trace.
		const folders = await Promise.all((await files.listFolders(scenePath)).map((name) => files.stat(paths.join(scenePath, name))));
		scene.modified = Math.max(scene.modified, ...folders.map((folder) => folder?.modified ?? 0));
	}
	return { scenes, shared };
}

const readRecord = (path: string) => files.readJson<PlainRecord | null>(path).catch(() => null);

/** A scene, and those that it links to, which may link on. */
async function findParts(projectFolder: string, scenePath: string, scenes: Sources["scenes"]): Promise<string[]> {
	const parts = new Set([scenePath]);
	// Also over those that are found meanwhile.
	for (const part of parts) {
		for (const link of await Promise.all((scenes.get(part)?.links ?? []).map(readRecord))) {
			const linked = paths.join(projectFolder, String(link?._relativePath));
			// One that has moved may be any of them.
			for (const found of scenes.has(linked) ? [linked] : scenes.keys()) {
				parts.add(found);
			}
		}
	}
	return [...parts];
}

async function isOutdated(projectFolder: string, scenePath: string, { scenes, shared }: Sources): Promise<boolean> {
	const game = await files.stat(getGamePath(projectFolder, scenePath));
	const parts = await findParts(projectFolder, scenePath, scenes);
	if (!game || parts.some((part) => (scenes.get(part)?.modified ?? Number.POSITIVE_INFINITY) > game.modified)) {
		return true;
	}
	const newer = [...shared].filter(([, modified]) => modified > game.modified).map(([path]) => path);
	// Each part is asked by its own game: in those of others its materials have other numbers.
	const uses = newer.length > 0 ? await Promise.all(parts.map((part) => usesAny(getGamePath(projectFolder, part), newer))) : [];
	return uses.includes(true);
}

/** A game knows best what it was made of: in the scene's folder each mesh has a file. */
async function usesAny(gamePath: string, assets: readonly string[]): Promise<boolean> {
	const game = await readRecord(gamePath);
	const { materials = [], multiMaterials = [], guis = [], meshes = [] } = game ?? {};
	const used = new Set([
		...[...materials, ...multiMaterials, ...guis].map(({ uniqueId }: PlainRecord) => uniqueId),
		...meshes.flatMap(({ nodeParticleSystemSet }: PlainRecord) => nodeParticleSystemSet?.id ?? []),
	]);
	const records = await Promise.all(assets.map(readRecord));
	return !game || records.some((record) => used.has(record?.uniqueId) || used.has(record?.id));
}
