import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isAsset } from "../../assets/index.ts";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { reasonOf } from "../../tools/reason.ts";
import { getExportedName, getGamePath } from "../export/exported-scene.ts";
import { listFiles } from "../export/files.ts";
import { standingFiles } from "../scene-folder.ts";
import { findScenes, packScene } from "./pack.ts";
import { describeMaterials } from "./packed-scenes.ts";

let running: Promise<void> | null = null;

/**
 * A game goes on to other scenes than the one that was played: those that nobody has saved here, copies and the work of colleagues,
 * have no game yet, or an older one. So have those whose effects, materials or menus were edited since.
 */
export function packOutdatedScenes(editor: EditorWindow, projectFolder: string, openScene: string): Promise<void> {
	running ??= packThem(editor, projectFolder, openScene).finally(() => {
		running = null;
	});
	return running;
}

async function packThem(editor: EditorWindow, projectFolder: string, openScene: string): Promise<void> {
	const [{ scenes }, sources] = await Promise.all([findScenes(projectFolder), readSources(projectFolder)]);
	// Of several with one name, the game has the first.
	const others = new Map(scenes.reverse().map((scenePath) => [getExportedName(scenePath), scenePath]));
	others.delete(getExportedName(openScene));
	const areOutdated = await Promise.all([...others.values()].map((scenePath) => isOutdated(projectFolder, scenePath, sources)));
	for (const [name, scenePath] of [...others].filter((_, index) => areOutdated[index])) {
		await packScene(editor, { projectFolder, scenePath, name }).catch((error) =>
			editor.layout.console.error(`"${paths.relative(projectFolder, scenePath)}" was not exported: ${reasonOf(error)}`),
		);
	}
}

/** What games are made of, each with the time of its last change. */
interface Sources {
	/** By their folders. */
	scenes: ReadonlyMap<string, { modified: number; hasLinks: boolean }>;
	/** Files from which scenes take materials, effects and menus. */
	shared: ReadonlyMap<string, number>;
}

async function readSources(projectFolder: string): Promise<Sources> {
	const assets = paths.join(projectFolder, "assets");
	const [listing, materials] = await Promise.all([listFiles(assets), describeMaterials(projectFolder)]);
	const scenes = new Map<string, { modified: number; hasLinks: boolean }>();
	const shared = new Map(materials.map(([name, modified]) => [paths.join(projectFolder, name), modified]));
	for (const [name, { modified }] of listing) {
		const [, folder, file] = /^(.*?\.scene)\/(.*)$/i.exec(name) ?? [];
		if (folder && file && !standingFiles.has(file)) {
			const scenePath = paths.join(assets, folder);
			const { modified: last = 0, hasLinks = false } = scenes.get(scenePath) ?? {};
			scenes.set(scenePath, { modified: Math.max(last, modified), hasLinks: hasLinks || file.startsWith("sceneLinks/") });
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

async function isOutdated(projectFolder: string, scenePath: string, { scenes, shared }: Sources): Promise<boolean> {
	const gamePath = getGamePath(projectFolder, scenePath);
	const game = await files.stat(gamePath);
	const scene = scenes.get(scenePath);
	if (!game || !scene || scene.modified > game.modified) {
		return true;
	}
	const newer = [...shared].filter(([, modified]) => modified > game.modified).map(([path]) => path);
	if (scene.hasLinks) {
		// What a scene links to may link on, and its materials have other numbers there.
		return newer.length > 0 || [...scenes.values()].some(({ modified }) => modified > game.modified);
	}
	return newer.length > 0 && (await usesAny(gamePath, newer));
}

/** A game knows best what it was made of: in the scene's folder each mesh has a file. */
async function usesAny(gamePath: string, assets: readonly string[]): Promise<boolean> {
	const read = (path: string) => files.readJson<PlainRecord | null>(path).catch(() => null);
	const game = await read(gamePath);
	const { materials = [], multiMaterials = [], guis = [], meshes = [] } = game ?? {};
	const used = new Set([
		...[...materials, ...multiMaterials, ...guis].map(({ uniqueId }: PlainRecord) => uniqueId),
		...meshes.flatMap(({ nodeParticleSystemSet }: PlainRecord) => nodeParticleSystemSet?.id ?? []),
	]);
	const records = await Promise.all(assets.map(read));
	return !game || records.some((record) => used.has(record?.uniqueId) || used.has(record?.id));
}
