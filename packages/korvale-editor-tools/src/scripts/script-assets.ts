// Files of the project that are values of scripts. They are loaded before any script starts.

import {
	GetClass,
	GetReason,
	LoadFile,
	Material,
	type Node,
	NodeParticleSystemSet,
	type PlainRecord,
	ResolveUrl,
	type Scene,
	WarnOnce,
} from "korvale";
import { parseCinematic } from "../cinematic/read.ts";
import type { Cinematic } from "../cinematic/types.ts";
import { parseRagdollConfiguration } from "../ragdolls.ts";
import { findLinkedMaterial, findSceneLink } from "../scene-links.ts";
import { getPlacedSound } from "../sounds.ts";

interface ScriptAssetSource {
	scene: Scene;
	rootUrl: string;
	/** Relative to the project, such as "assets/weapon.json". */
	path: string;
}

type LoadAsset = (source: ScriptAssetSource) => Promise<unknown>;

/** Asset → what stands for it in a linked scene, since each link has objects of its own. */
const assetsOfLinks = new WeakMap<object, (link: Node) => unknown>();

/** `make` is called once for each link whose scripts have this asset. Without a result, they get the asset itself. */
export function separateForLinks<T extends object>(asset: T, make: (link: Node) => T | undefined): T {
	const known = new Map<Node, T>();
	assetsOfLinks.set(asset, (link) => {
		const own = known.get(link) ?? make(link) ?? asset;
		known.set(link, own);
		return own;
	});
	return asset;
}

async function loadJson({ rootUrl, path }: ScriptAssetSource): Promise<PlainRecord> {
	return JSON.parse(new TextDecoder().decode(await LoadFile(ResolveUrl(path, rootUrl))));
}

async function loadMaterial(source: ScriptAssetSource): Promise<unknown> {
	const { scene, rootUrl } = source;
	const record = await loadJson(source);
	const type = GetClass(record.customType) as typeof Material | undefined;
	const material = scene.getMaterialByUniqueId(record.uniqueId) ?? (type?.Parse ? type : Material).Parse(record, scene, rootUrl);
	return material && separateForLinks(material, (link) => findLinkedMaterial(scene, record, link));
}

async function loadParticleSet(source: ScriptAssetSource): Promise<unknown> {
	return Object.assign(NodeParticleSystemSet.Parse(await loadJson(source)), { rootUrl: source.rootUrl });
}

async function loadRagdoll(source: ScriptAssetSource): Promise<unknown> {
	const record = await loadJson(source);
	parseRagdollConfiguration(record);
	return record;
}

/** If an object isn't in the game, only its own track is left out. */
function readCinematic(record: PlainRecord, { scene, path }: ScriptAssetSource, link: Node | null): Cinematic {
	const faults: string[] = [];
	const cinematic = parseCinematic(structuredClone(record), scene, {
		getSound: getPlacedSound,
		tell: (fault) => void faults.push(fault),
		link,
	});
	if (faults.length > 0) {
		WarnOnce(`The cinematic "${path}" is incomplete in this game. ${faults.join(" ")}`);
	}
	return cinematic;
}

async function loadCinematic(source: ScriptAssetSource): Promise<unknown> {
	const record = await loadJson(source);
	return separateForLinks(readCinematic(record, source, null), (link) => readCinematic(record, source, link));
}

/** File extension → loader. Modules that are imported for their side effect add more. */
const loaders = new Map<string, LoadAsset>([
	[".material", loadMaterial],
	[".npss", loadParticleSet],
	[".ragdoll", loadRagdoll],
	[".cinematic", loadCinematic],
	// The file name to pass to `loadScene`.
	[".scene", async ({ path }) => `${path.slice(path.lastIndexOf("/") + 1).replace(/\..*$/, "")}.korvale`],
]);

export function registerScriptAssetLoader(extension: string, load: LoadAsset): void {
	loaders.set(extension, load);
}

/** Loaded assets by scene and path. */
export const scriptAssetsCache = new Map<Scene, Map<string, unknown>>();

/** The asset for a script on this object. */
export function getScriptAsset(scene: Scene, path: string, object: object): unknown {
	const asset = scriptAssetsCache.get(scene)?.get(path) ?? null;
	const link = findSceneLink(object);
	return (link && assetsOfLinks.get(asset as object)?.(link)) ?? asset;
}

/** Loads the assets of scripts. If one can't be loaded, it stays null and the console shows the reason. */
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
				console.error(`The asset "${path}" of a script can't be loaded: ${GetReason(error)}`);
			}
		}),
	);
}
