// Files of the project that scripts name as values. They are loaded before any script starts.

import { GetClass, LoadFile, Material, type PlainRecord, ResolveUrl, type Scene } from "korvale";
import { parseCinematic } from "../cinematic/read.ts";
import { parseRagdollConfiguration } from "../ragdolls.ts";
import { getPlacedSound } from "../sounds.ts";

interface ScriptAssetSource {
	scene: Scene;
	rootUrl: string;
	/** Relative to the project, such as "assets/weapon.json". */
	path: string;
}

type LoadAsset = (source: ScriptAssetSource) => Promise<unknown>;

async function loadJson({ rootUrl, path }: ScriptAssetSource): Promise<PlainRecord> {
	return JSON.parse(new TextDecoder().decode(await LoadFile(ResolveUrl(path, rootUrl))));
}

async function loadMaterial(source: ScriptAssetSource): Promise<unknown> {
	const record = await loadJson(source);
	const present = source.scene.getMaterialByUniqueId(record.uniqueId);
	if (present) {
		return present;
	}
	const type = GetClass(record.customType) as typeof Material | undefined;
	return (type?.Parse ? type : Material).Parse(record, source.scene, source.rootUrl);
}

async function loadRagdoll(source: ScriptAssetSource): Promise<unknown> {
	const record = await loadJson(source);
	parseRagdollConfiguration(record);
	return record;
}

/** What the game doesn't have costs only its own track. */
async function loadCinematic(source: ScriptAssetSource): Promise<unknown> {
	const faults: string[] = [];
	const cinematic = parseCinematic(await loadJson(source), source.scene, {
		getSound: getPlacedSound,
		tell: (fault) => void faults.push(fault),
	});
	if (faults.length > 0) {
		console.warn(`The cinematic "${source.path}" isn't whole in this game. ${faults.join(" ")}`);
	}
	return cinematic;
}

/** By file extension. Modules that are imported for their effect add theirs. */
const loaders = new Map<string, LoadAsset>([
	[".material", loadMaterial],
	[".ragdoll", loadRagdoll],
	[".cinematic", loadCinematic],
	// What `loadScene` takes as the name of the file.
	[".scene", async ({ path }) => `${path.slice(path.lastIndexOf("/") + 1).replace(/\..*$/, "")}.korvale`],
]);

export function registerScriptAssetLoader(extension: string, load: LoadAsset): void {
	loaders.set(extension, load);
}

/** Loaded assets by scene and path. */
export const scriptAssetsCache = new Map<Scene, Map<string, unknown>>();

export function getScriptAsset(scene: Scene, path: string): unknown {
	return scriptAssetsCache.get(scene)?.get(path) ?? null;
}

/** Loads what the scripts name. One that can't be loaded stays null, and the console says why. */
export async function preloadScriptAssets(paths: Iterable<string>, scene: Scene, rootUrl: string): Promise<void> {
	let assets = scriptAssetsCache.get(scene);
	if (!assets) {
		assets = new Map();
		scriptAssetsCache.set(scene, assets);
		scene.onDisposeObservable.addOnce(() => scriptAssetsCache.delete(scene));
	}
	const missing = [...new Set(paths)].filter((path) => !assets.has(path));
	await Promise.all(
		missing.map(async (path) => {
			const load = loaders.get(/\.[^./]+$/.exec(path)?.[0].toLowerCase() ?? "") ?? loadJson;
			try {
				assets.set(path, await load({ scene, rootUrl, path }));
			} catch (error) {
				assets.set(path, null);
				console.error(`The asset "${path}" of a script can't be loaded: ${error instanceof Error ? error.message : error}`);
			}
		}),
	);
}
