import { files, paths } from "desktop-shell/page";
import { findPackage } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { createLimiter } from "../../tools/limiter.ts";
import { listFiles } from "../list-files.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { findUsers, readObjectSizes } from "./choose-data.ts";
import { runGit } from "./git.ts";

// Clones share vertices and skeletons with their original. If one side clones an object that the other removes, git merges that without a
// conflict, and the clone lacks them.

/** Whether a file belongs to all objects that use it, and not only to the one for which it was made. */
export const isShared = (name: string) => isDataFile(name) || name.startsWith("skeletons/");

const searchedCommits = 30;

/** Many files are read at once, but git only does one thing at a time. */
const inTurn = createLimiter(1);

/**
 * Brings back data and skeletons that were removed together with the object for which they were made, though others still refer to
 * them: in the newest version, for data one whose size is that of their records. Fails while another git command is running, since that
 * may be about to write it.
 */
export const restoreShared = (projectFolder: string, names: string[]): Promise<void> => inTurn(() => restore(projectFolder, names));

/** The names of a scene's file, of which the first is the present one, and the others those from before somebody has renamed the scene. */
function listNames(name: string): string[] {
	const scene = findPackage(name)!; // all lie in scene folders
	return [scene, ...listFormerPaths(scene)].map((folder) => folder + name.slice(scene.length));
}

/** Git has created the folder of the former scene again, and an empty one would be offered as a scene. */
async function removeIfEmpty(projectFolder: string, scene: string): Promise<void> {
	const folder = paths.join(projectFolder, scene);
	if ((await listFiles(folder)).size === 0) {
		await files.removeTree(folder, projectFolder);
	}
}

async function restore(projectFolder: string, names: string[]): Promise<void> {
	const options = ["--ignore-missing", "--since=1.year.ago", `-${searchedCommits}`, "--format=%H", "HEAD", "MERGE_HEAD"];
	const log = await runGit(projectFolder, ["log", ...options, "--", ...names.flatMap(listNames)]);
	const sources = ["HEAD", ...log.split("\n").flatMap((commit) => (commit ? [commit, `${commit}^`] : []))];
	const listVersions = (name: string) =>
		sources.flatMap((source) => listNames(name).map((former) => ({ name, source, former, object: `${source}:./${former}` })));
	const versions = names.map(listVersions);
	const objects = versions.flat().map(({ object }) => object);
	const sizes = await readObjectSizes(projectFolder, objects);
	const users = await findUsers(projectFolder, names);
	const fits = (name: string, size: number) => (isDataFile(name) ? users.get(name)!.sizes.has(size) : size > 0);
	const chosen = versions.flatMap((all) => all.find(({ name, object }) => fits(name, sizes.get(object)!)) ?? []);
	for (const source of new Set(chosen.map(({ source }) => source))) {
		const found = chosen.filter((version) => version.source === source);
		await runGit(projectFolder, ["restore", "--worktree", `--source=${source}`, "--", ...found.map(({ former }) => former)]);
		const misplaced = found.filter(({ name, former }) => former !== name);
		for (const { name, former } of misplaced) {
			const path = paths.join(projectFolder, name);
			await files.createFolder(paths.dirname(path));
			await files.rename(paths.join(projectFolder, former), path);
		}
		for (const scene of new Set(misplaced.map(({ former }) => findPackage(former)!))) {
			await removeIfEmpty(projectFolder, scene);
		}
	}
}
