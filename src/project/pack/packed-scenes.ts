import { application, type FileInfo, files, paths } from "desktop-shell/page";
import { type ExportCache, extractedTexturesFolder, type PackOptions } from "korvale-editor-cli";
import { isAsset } from "../../assets/index.ts";
import { digestText } from "../../tools/digest.ts";
import { getExportedName, getExportFolder, removeExportedScene } from "../export/exported-scene.ts";
import { exportCachePath, listFiles } from "../export/files.ts";
import { listMaterialFiles } from "../material-files.ts";
import { standingFiles } from "../scene-folder.ts";

// A scene is packed again only when one of the files that it is made of, or that were made of it, no longer lies on the disk as
// it did then. What is known of that stands with the copied assets in their cache.

/** Digests of the files. */
interface SceneState {
	sources: string;
	results: string;
}

interface PackedScenes {
	/** Absolute paths of those that must be packed. */
	changed: ReadonlySet<string>;
	/** Of those that are complete. At the very end of a run: work on the assets changes what was taken out of scenes, too. */
	remember(complete: readonly string[]): Promise<void>;
}

/** Compares scenes with their games. Options that don't say how to merge leave merged what is. */
export async function comparePackedScenes(projectFolder: string, scenes: string[], options: PackOptions): Promise<PackedScenes> {
	const [cache, before] = await Promise.all([readCache(projectFolder), describeScenes(projectFolder, scenes)]);
	const keyOf = (scenePath: string) => paths.relative(projectFolder, scenePath);
	const wantedMerging = describeMerging(options);
	const mergingOf = (scenePath: string) => cache[keyOf(scenePath)]?.split(" ")[2] ?? "";
	const describe = ({ sources, results }: SceneState, merging: string) => `${sources} ${results} ${merging}`;
	const changed = new Set(
		scenes.filter((scenePath) => {
			const merging = wantedMerging ?? mergingOf(scenePath);
			return cache[keyOf(scenePath)] !== describe(before.get(scenePath)!, merging);
		}),
	);
	return {
		changed,
		async remember(complete) {
			const [cache, present] = await Promise.all([readCache(projectFolder), describeScenes(projectFolder, scenes)]);
			// One that was saved meanwhile is newer than its game.
			const known = complete.filter((scenePath) => present.get(scenePath)!.sources === before.get(scenePath)!.sources);
			for (const scenePath of known) {
				const merging = changed.has(scenePath) ? (wantedMerging ?? "") : mergingOf(scenePath);
				cache[keyOf(scenePath)] = describe(present.get(scenePath)!, merging);
			}
			await files.write(exportCachePath(projectFolder), JSON.stringify(cache, null, "\t"));
		},
	};
}

function describeMerging({ mergeDecals, mergeGeometries }: PackOptions): string | undefined {
	if (mergeDecals === undefined && mergeGeometries === undefined) {
		return undefined;
	}
	return `${mergeDecals ? "decals" : ""}${mergeGeometries ? "geometries" : ""}`;
}

const readCache = (projectFolder: string) => files.readJson<ExportCache>(exportCachePath(projectFolder)).catch((): ExportCache => ({}));

/** Scenes that others have renamed or removed leave the game. What was not packed here stays: it may be the user's own. */
export async function removeGoneScenes(projectFolder: string, present: readonly string[]): Promise<void> {
	const cache = await readCache(projectFolder);
	const known = new Set(present.map((scenePath) => paths.relative(projectFolder, scenePath)));
	const gone = Object.keys(cache).filter((name) => isAsset(name, "scene") && !known.has(name));
	for (const name of gone) {
		await removeExportedScene(projectFolder, name, present);
		delete cache[name];
	}
	if (gone.length > 0) {
		await files.write(exportCachePath(projectFolder), JSON.stringify(cache, null, "\t"));
	}
}

async function describeScenes(projectFolder: string, scenes: string[]): Promise<Map<string, SceneState>> {
	const [assets, exported, materials] = await Promise.all([
		listFiles(paths.join(projectFolder, "assets")),
		listFiles(getExportFolder(projectFolder)),
		describeMaterials(projectFolder),
	]);
	const sources = groupFiles(assets, (name) => /^.*?\.scene(?=\/)/i.exec(name)?.[0] ?? "");
	const results = groupFiles(exported, (name) =>
		name.startsWith(extractedTexturesFolder) ? extractedTexturesFolder : name.split("/")[0]!.replace(/\.korvale$/, ""),
	);
	const digest = (...parts: unknown[]) => String(digestText(JSON.stringify(parts)));
	const states = scenes.map((scenePath): [string, SceneState] => {
		const own = sources.get(paths.relative(paths.join(projectFolder, "assets"), scenePath)) ?? [];
		// What a scene links to may link on.
		const linked = own.some((file) => file.includes("/sceneLinks/")) ? [...sources.values()] : [];
		const state = {
			sources: digest(application.version, materials, sources.get(""), own, linked),
			results: digest(results.get(extractedTexturesFolder), results.get(getExportedName(scenePath))),
		};
		return [scenePath, state];
	});
	return new Map(states);
}

function groupFiles(listing: ReadonlyMap<string, FileInfo>, getGroup: (name: string) => string): Map<string, string[]> {
	const groups = new Map<string, string[]>();
	for (const [name, { size, modified }] of listing) {
		if (!standingFiles.has(paths.basename(name))) {
			const group = getGroup(name);
			const members = groups.get(group) ?? [];
			groups.set(group, members);
			members.push(`${name} ${size} ${modified}`);
		}
	}
	return groups;
}

/** The last changes of those that are no assets: scenes take what material files say, wherever in the project they lie. */
export async function describeMaterials(projectFolder: string): Promise<[name: string, modified: number][]> {
	const names = (await listMaterialFiles(projectFolder)).filter((name) => !name.startsWith("assets/"));
	return Promise.all(names.map(async (name) => [name, (await files.stat(paths.join(projectFolder, name)))?.modified ?? 0]));
}
