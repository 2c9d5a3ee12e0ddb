import { type FileInfo, files, paths } from "desktop-shell/page";
import { kinds } from "../kinds/index.ts";

// A scene is a folder: one file for each object, sorted by kind, so that an edit of one object changes one file.

/** Subfolders of a scene folder: those of all kinds of objects. Some kinds share one. */
export const getSceneSubfolders = (): string[] => [...new Set(kinds.flatMap(({ file }) => file?.folders ?? []))];

/** What the names of files in a scene folder are relative to, wherever the project lies. */
export const getRelativeScenePath = (projectPath: string, scenePath: string) => paths.relative(projectPath, scenePath);

/**
 * Refuses to take just any folder for a scene: a save removes what doesn't belong to the scene, so a project file that
 * names "/" or "/assets" would cost the user everything in there.
 */
export async function checkScenePath(projectPath: string, scenePath: string): Promise<void> {
	const name = paths.basename(scenePath);
	const [project, scene] = await Promise.all([files.realPath(projectPath), files.realPath(scenePath)]);
	if (!name.endsWith(".scene") || name === ".scene" || !paths.isInside(projectPath, scenePath) || !paths.isInside(project, scene)) {
		throw new Error(`"${scenePath}" is not a scene: a scene is a folder inside the project whose name ends in ".scene".`);
	}
}

/** Creates the subfolders. None of them may lead out of the scene folder. */
export async function ensureSceneFolders(scenePath: string): Promise<void> {
	const subfolders = getSceneSubfolders();
	await Promise.all(subfolders.map((name) => files.createFolder(paths.join(scenePath, name))));
	const scene = await files.realPath(scenePath);
	await Promise.all(
		subfolders.map(async (name) => {
			if ((await files.realPath(paths.join(scenePath, name))) !== paths.join(scene, name)) {
				throw new Error(`${paths.join(scenePath, name)} leads outside the scene folder.`);
			}
		}),
	);
}

/** Whether the file lies directly in a subfolder for objects of a kind, or for data of such. */
export function isObjectFile(name: string): boolean {
	const parts = name.split("/");
	return parts.length === 2 && kinds.some(({ file }) => file?.folders.includes(parts[0]!));
}

/** The kinds that store files in the subfolder of this one, with its index among their folders: 0 holds objects, the others data. */
function findOwners(name: string) {
	const folder = name.slice(0, Math.max(0, name.indexOf("/")));
	const owners = kinds.flatMap(({ file }) => (file ? [{ file, index: file.folders.indexOf(folder) }] : []));
	return owners.filter(({ index }) => index >= 0);
}

/** Whether others name the file, which means nothing alone. */
export const isPartFile = (name: string): boolean => findOwners(name).some(({ file, index }) => index > 0 || file.isPartOfOthers);

/** Whether the file belongs to a kind that stores data beside its objects. */
export const mayNameParts = (name: string): boolean => findOwners(name).some(({ file }) => file.folders.length > 1);

/** All files of a scene folder by their names in it, without hidden ones. What other links lead to is no part of the scene. */
export const listSceneFiles = (scenePath: string): Promise<Map<string, FileInfo>> => files.listTree(scenePath, getSceneSubfolders());

/** Written by others than the save of the scene, or later than the rest. */
export const standingFiles: ReadonlySet<string> = new Set(["attributes.json", "preview.png"]);

/** Made anew by every save that has something to merge, and read by nobody here. */
export const isMergedDecalFile = (name: string) => name === "decals.json" || name.endsWith("_merged_decals.korvalebinarymeshdata");

/** Git leaves folders without a scene behind, and fills those of a new one file by file. */
export const hasScene = (scenePath: string): Promise<boolean> => files.exists(paths.join(scenePath, "config.json"));

/** What git leaves of a scene that it has renamed or removed: the preview image, which it doesn't know, and folders that were empty. */
export async function isRemnant(scenePath: string): Promise<boolean> {
	const entries = await files.list(scenePath, 1).catch(() => []);
	if (entries.length === 0 || (await hasScene(scenePath))) {
		return false;
	}
	return [...(await listSceneFiles(scenePath)).keys()].every((name) => name === "preview.png");
}

/** What a scene folder holds of its scene. None there holds nothing. */
export const listObjects = async (scenePath: string): Promise<string[]> => {
	const listing = await listSceneFiles(scenePath).catch(() => new Map<string, unknown>());
	return [...listing.keys()].filter((name) => !standingFiles.has(name));
};

/** Nothing of the scene is left. One file is asked for at each save, and the others only when it is gone. */
export const isLost = async (scenePath: string): Promise<boolean> =>
	!(await hasScene(scenePath)) && (await listObjects(scenePath)).length === 0;
