import { application, type FileFacts, files, paths } from "desktop-shell/page";
import { type ExportCache, extractedTexturesFolder, type PackOptions } from "korvale-editor-cli";
import { digestText } from "../../tools/digest.ts";
import { getExportedName, getExportFolder } from "../export/exported-scene.ts";
import { exportCachePath, listFiles } from "../export/files.ts";
import { listMaterialFiles } from "../material-files.ts";
import { standingFiles } from "../scene-folder.ts";

// A scene is packed again only when one of the files that it is made of, or that were made of it, no longer lies on the disk as
// it did then. What is known of that stands with the copied assets in their cache.

/** Those that must be packed, of scenes with these absolute paths. */
export async function findChangedScenes(projectFolder: string, scenes: string[], options: PackOptions): Promise<string[]> {
	const [cache, present] = await Promise.all([readCache(projectFolder), describeScenes(projectFolder, scenes, options)]);
	return scenes.filter((scenePath) => cache[paths.relative(projectFolder, scenePath)] !== present.get(scenePath));
}

/** At the very end of a run: work on the assets changes what was taken out of scenes, too. */
export async function rememberPackedScenes(projectFolder: string, scenes: string[], options: PackOptions): Promise<void> {
	const [cache, present] = await Promise.all([readCache(projectFolder), describeScenes(projectFolder, scenes, options)]);
	const news = Object.fromEntries([...present].map(([scenePath, state]) => [paths.relative(projectFolder, scenePath), state]));
	await files.write(exportCachePath(projectFolder), JSON.stringify({ ...cache, ...news }, null, "\t"));
}

const readCache = (projectFolder: string) => files.readJson<ExportCache>(exportCachePath(projectFolder)).catch((): ExportCache => ({}));

async function describeScenes(
	projectFolder: string,
	scenes: string[],
	{ mergeDecals, mergeGeometries }: PackOptions,
): Promise<Map<string, string>> {
	const [assets, exported, materials] = await Promise.all([
		listFiles(paths.join(projectFolder, "assets")),
		listFiles(getExportFolder(projectFolder)),
		describeMaterials(projectFolder),
	]);
	const sources = groupFiles(assets, (name) => /^.*?\.scene(?=\/)/i.exec(name)?.[0] ?? "");
	const results = groupFiles(exported, (name) =>
		name.startsWith(extractedTexturesFolder) ? extractedTexturesFolder : name.split("/")[0]!.replace(/\.korvale$/, ""),
	);
	const shared = [application.version, mergeDecals, mergeGeometries, materials, sources.get(""), results.get(extractedTexturesFolder)];
	const states = scenes.map((scenePath): [string, string] => {
		const own = sources.get(paths.relative(paths.join(projectFolder, "assets"), scenePath)) ?? [];
		// What a scene links to may link on.
		const linked = own.some((file) => file.includes("/sceneLinks/")) ? [...sources.values()] : [];
		return [scenePath, String(digestText(JSON.stringify([shared, own, linked, results.get(getExportedName(scenePath))])))];
	});
	return new Map(states);
}

function groupFiles(listing: ReadonlyMap<string, FileFacts>, getGroup: (name: string) => string): Map<string, string[]> {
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

/** Scenes take what these say of their materials, wherever in the project they lie. */
async function describeMaterials(projectFolder: string): Promise<unknown[]> {
	const names = (await listMaterialFiles(projectFolder)).filter((name) => !name.startsWith("assets/"));
	return Promise.all(names.map(async (name) => [name, (await files.stat(paths.join(projectFolder, name)))?.modified]));
}
