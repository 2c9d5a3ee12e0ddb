import { files, paths } from "desktop-shell/page";
import { findPackage } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { createLimiter } from "../../tools/limiter.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { findFitting } from "./fitting-data.ts";
import { runGit, waitForGit, writeObjects } from "./git.ts";

// Clones share vertices and skeletons with their original. If one side clones an object that the other removes, git merges that without a
// conflict, and the clone lacks them.

/** Whether a file belongs to all objects that use it, and not only to the one for which it was made. */
export const isShared = (name: string) => isDataFile(name) || name.startsWith("skeletons/");

const searchedCommits = 30;

/** Objects that are read at the same time may need the same file: nobody may find it half written. */
const inTurn = createLimiter(1);

/**
 * Brings back data and skeletons that were removed together with the object for which they were made, though others still refer to
 * them: in the newest version, for data one whose size is that of their records.
 */
export const restoreShared = (projectFolder: string, names: string[]): Promise<void> => inTurn(() => restore(projectFolder, names));

/** The names of a scene's file, of which the first is the present one, and the others those from before somebody has renamed the scene. */
function listNames(name: string): string[] {
	const scene = findPackage(name)!; // all lie in scene folders
	return [scene, ...listFormerPaths(scene)].map((folder) => folder + name.slice(scene.length));
}

async function restore(projectFolder: string, missing: string[]): Promise<void> {
	await waitForGit(projectFolder);
	const isThere = await Promise.all(missing.map((name) => files.exists(paths.join(projectFolder, name)))); // git may just have written it
	const names = missing.filter((_, index) => !isThere[index]);
	const options = ["--ignore-missing", "--since=1.year.ago", `-${searchedCommits}`, "--format=%H", "HEAD", "MERGE_HEAD"];
	const log = await runGit(projectFolder, ["log", ...options, "--", ...names.flatMap(listNames)]);
	const sources = ["HEAD", ...log.split("\n").flatMap((commit) => (commit ? [commit, `${commit}^`] : []))];
	const listVersions = (name: string) => sources.flatMap((source) => listNames(name).map((former) => `${source}:./${former}`));
	const fitting = await findFitting(projectFolder, new Map(names.map((name) => [name, listVersions(name)])));
	await writeObjects(projectFolder, new Map(fitting.flatMap(({ name, id }) => (id ? [[name, id]] : []))));
}
