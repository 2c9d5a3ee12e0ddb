import { type FileInfo, files, paths } from "desktop-shell/page";
import { kinds } from "../kinds/index.ts";

// A scene is a folder: one file for each object, sorted by kind, so that an edit of one object changes one file.

/** Subfolders of a scene folder: those of all kinds of objects. Some kinds share one. */
export const getSceneSubfolders = (): string[] => [...new Set(kinds.flatMap(({ file }) => file?.folders ?? []))];

/**
 * Rejects folders that can't be scenes. A save removes all files that don't belong to the scene, so a project file that names "/"
 * or "/assets" could delete the user's files.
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

/** The kinds that store files in this file's subfolder, with its index in their `folders`: 0 contains objects, the others data. */
function findOwners(name: string) {
	const folder = name.slice(0, Math.max(0, name.indexOf("/")));
	const owners = kinds.flatMap(({ file }) => (file ? [{ file, index: file.folders.indexOf(folder) }] : []));
	return owners.filter(({ index }) => index >= 0);
}

/** Whether the file is only used by other files, such as vertex data. */
export const isPartFile = (name: string): boolean => findOwners(name).some(({ file, index }) => index > 0 || file.isPartOfOthers);

/** Whether the file belongs to a kind that stores data beside its objects. */
export const mayNameParts = (name: string): boolean => findOwners(name).some(({ file }) => file.folders.length > 1);

/** All files of a scene folder except for hidden ones. File-system links are only followed for subfolders that the scene uses. */
export const listSceneFiles = (scenePath: string): Promise<Map<string, FileInfo>> => files.listTree(scenePath, getSceneSubfolders());

/** Files that aren't written together with the scene, so a save must not remove them. */
export const standingFiles: ReadonlySet<string> = new Set(["attributes.json", "preview.png"]);

/** Whether the file was generated from decals for the game. The editor never reads these files, and each save replaces them. */
export const isMergedDecalFile = (name: string) => name === "decals.json" || name.endsWith("_merged_decals.korvalebinarymeshdata");

/** Whether somebody has put another scene folder into this one, by a slip. */
export const isOfSceneInside = (name: string): boolean => /\.scene\//i.test(name);

/** Whether the folder contains a scene. Git can leave the folders of removed scenes behind. */
export const hasScene = (scenePath: string): Promise<boolean> => files.exists(paths.join(scenePath, "config.json"));

/** Whether git has renamed or removed the scene, and left a folder with what it doesn't track, such as the preview image. */
export const isRemnant = async (scenePath: string): Promise<boolean> =>
	(await files.list(scenePath, 1).catch(() => [])).length > 0 && isLost(scenePath);

/** The files of the scene itself. Empty for missing folders. */
export const listObjects = async (scenePath: string): Promise<string[]> => {
	const listing = await listSceneFiles(scenePath).catch(() => new Map<string, unknown>());
	return [...listing.keys()].filter((name) => !standingFiles.has(name));
};

/** Whether no file of the scene exists any more. Usually only one file has to be checked, since this runs at each save. */
export const isLost = async (scenePath: string): Promise<boolean> =>
	!(await hasScene(scenePath)) && (await listObjects(scenePath)).length === 0;
