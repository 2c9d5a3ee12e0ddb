import { files, paths } from "desktop-shell/page";

// A scene is a folder: one file for each object, sorted by kind, so that an edit of one object changes one file.

/** Subfolders of a scene folder, in the order in which a save fills them. */
export const sceneSubfolders = [
	"meshes",
	"lods",
	"geometries",
	"splats",
	"skeletons",
	"morphTargetManagers",
	"morphTargets",
	"nodes",
	"lights",
	"shadowGenerators",
	"cameras",
	"sceneLinks",
	"gui",
	"soundNodes",
	"particleSystems",
	"nodeParticleSystemSets",
	"animationGroups",
	"sprite-maps",
	"sprite-managers",
] as const;

export type SceneSubfolder = (typeof sceneSubfolders)[number];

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

/** Nothing there, in contrast to a disk that doesn't answer: what can't be read must never count as empty. */
export const isMissing = (error: unknown): boolean => (error as { code?: string } | null)?.code === "ENOENT";

/** Creates the subfolders. None of them may lead out of the scene folder. */
export async function ensureSceneFolders(scenePath: string): Promise<void> {
	await Promise.all(sceneSubfolders.map((name) => files.createFolder(paths.join(scenePath, name))));
	const scene = await files.realPath(scenePath);
	await Promise.all(
		sceneSubfolders.map(async (name) => {
			if ((await files.realPath(paths.join(scenePath, name))) !== paths.join(scene, name)) {
				throw new Error(`${paths.join(scenePath, name)} leads to another place.`);
			}
		}),
	);
}

const knownFolders: ReadonlySet<string> = new Set(sceneSubfolders);

export const isSceneSubfolder = (name: string): boolean => knownFolders.has(name);

/**
 * Names of all files in a folder whose subfolders were ensured, relative to it and without hidden ones. What a link leads
 * to is no part of the scene: no save may clear it away.
 */
export async function listSceneFiles(scenePath: string, folder = ""): Promise<string[]> {
	const entries = (await files.list(paths.join(scenePath, folder))).filter((entry) => !entry.name.startsWith("."));
	const names = await Promise.all(
		entries.map(async ({ name, isFolder }) => {
			const path = `${folder}${name}`;
			if (!isFolder) {
				return path;
			}
			const isEntered = isSceneSubfolder(path) || !(await isLink(paths.join(scenePath, path)));
			return isEntered ? listSceneFiles(scenePath, `${path}/`) : [];
		}),
	);
	return names.flat();
}

async function isLink(path: string): Promise<boolean> {
	const [parent, target] = await Promise.all([files.realPath(paths.dirname(path)), files.realPath(path)]);
	return target !== paths.join(parent, paths.basename(path));
}

/** Made anew by every save that has something to merge, and read by nobody here. */
export const isMergedDecalFile = (name: string) => name === "decals.json" || name.endsWith("_merged_decals.korvalebinarymeshdata");
