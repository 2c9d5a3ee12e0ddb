import { application, type FileInfo, files, paths } from "desktop-shell/page";
import { type ExportCache, extractedTexturesFolder, type PackOptions } from "korvale-editor-cli";
import { isAsset } from "../../assets/index.ts";
import { digestText } from "../../tools/digest.ts";
import { getExportedName, getExportFolder, removeExportedScene } from "../export/exported-scene.ts";
import { exportCachePath, listFiles } from "../export/files.ts";
import { listMaterialFiles } from "../material-files.ts";
import { standingFiles } from "../scene-folder.ts";

// A scene is packed again only when one of its sources or results has changed on the disk since. The state of those is stored in
// the cache of the copied assets.

/** Digests of the files. */
interface SceneState {
	sources: string;
	results: string;
}

interface PackedScenes {
	/** Absolute paths of those that must be packed. */
	changed: ReadonlySet<string>;
	/** Marks complete scenes as packed. Call it at the very end of a run, since later steps can still change the results. */
	remember(complete: readonly string[]): Promise<void>;
}

/**
 * Compares scenes with their exported versions. If the options don't mention merging, scenes keep the merging that they were
 * packed with.
 */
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
			// A scene that was saved meanwhile is newer than its exported version.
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

/**
 * Removes the exported versions of scenes that were renamed or deleted. Files that the packer didn't write stay: they may be the
 * user's own.
 */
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
		// A linked scene may contain links, too.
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

/** Modification times of the material files outside the assets folder: scenes use material files wherever they lie in the project. */
export async function describeMaterials(projectFolder: string): Promise<[name: string, modified: number][]> {
	const names = (await listMaterialFiles(projectFolder)).filter((name) => !name.startsWith("assets/"));
	return Promise.all(names.map(async (name) => [name, (await files.stat(paths.join(projectFolder, name)))?.modified ?? 0]));
}
