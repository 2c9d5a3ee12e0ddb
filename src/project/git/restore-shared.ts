import { files, paths } from "desktop-shell/page";
import { findPackage } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { createLimiter } from "../../tools/limiter.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { findFitting } from "./fitting-data.ts";
import { diffFiles, readObjects, runGit, waitForGit, writeObjects } from "./git.ts";

// If one removes an object that the other clones, or puts something into, git merges that without a conflict. But the clone lacks the
// vertices and the skeleton that it shares with its original, and the other object its parent.

/** Whether a file belongs to all objects that use it, and not only to the one for which it was made. */
export const isShared = (name: string) => isDataFile(name) || /^(skeletons|lods)\//.test(name);

/** What the newest commits have done to these files or folders. */
const readLog = (projectFolder: string, format: string[], names: string[]): Promise<string> =>
	runGit(projectFolder, ["log", "--ignore-missing", "--since=1.year.ago", "-30", ...format, "HEAD", "MERGE_HEAD", "--", ...names]);

/** Objects that are read at the same time may need the same file: nobody may find it half written. */
const inTurn = createLimiter(1);

/** The names of a scene's file, of which the first is the present one, and the others those from before somebody has renamed the scene. */
function listNames(name: string): string[] {
	const scene = findPackage(name)!; // all lie in scene folders
	return [scene, ...listFormerPaths(scene)].map((folder) => folder + name.slice(scene.length));
}

/**
 * Brings back data and skeletons that were removed together with the object for which they were made, though others still refer to
 * them: in the newest version, for data one whose size is that of their records. Returns the names of those that are back.
 */
export const restoreShared = (projectFolder: string, missing: string[]): Promise<string[]> =>
	inTurn(async () => {
		await waitForGit(projectFolder);
		const isThere = await Promise.all(missing.map((name) => files.exists(paths.join(projectFolder, name)))); // git may just have written it
		const names = missing.filter((_, index) => !isThere[index]);
		const log = await readLog(projectFolder, ["--format=%H"], names.flatMap(listNames));
		const sources = ["HEAD", ...log.split("\n").flatMap((commit) => (commit ? [commit, `${commit}^`] : []))];
		const listVersions = (name: string) => sources.flatMap((source) => listNames(name).map((former) => `${source}:./${former}`));
		const fitting = await findFitting(projectFolder, new Map(names.map((name) => [name, listVersions(name)])));
		const versions = new Map(fitting.flatMap(({ name, id }) => (id ? [[name, id]] : [])));
		await writeObjects(projectFolder, versions);
		return [...versions.keys()];
	});

/** The same for removed objects of a scene, by their `uniqueId`. */
export async function restoreObjects(projectFolder: string, scene: string, wanted: ReadonlySet<number>): Promise<string[]> {
	// Where somebody has renamed the scene, equal files are still there.
	const format = ["--diff-filter=D", "-M100%", "--raw", "--no-abbrev", "--relative", "-z"];
	const log = await readLog(projectFolder, ["--format=", ...format], [scene, ...listFormerPaths(scene)]);
	const uncommitted = await diffFiles(projectFolder, [...format, "HEAD", "--", scene]);
	const removed = new Map([...(uncommitted + log).matchAll(/ (\w+) 0+ D\0([^\0]+\.json)\0/g)].map(([, id, name]) => [id!, name!]));
	const holdsWanted = (text: string) => [...text.matchAll(/"uniqueId": ?(\d+)/g)].some(([, id]) => wanted.has(Number(id)));
	const isWanted = await readObjects(projectFolder, removed.keys(), holdsWanted);
	// The morph targets of a mesh are in another folder, in a file with the same name.
	const entries = new Set([...removed].flatMap(([id, name]) => (isWanted.get(id) ? paths.basename(name) : [])));
	const names = [...removed.values()].filter((name) => entries.has(paths.basename(name)));
	return restoreShared(projectFolder, [...new Set(names.map((name) => scene + name.slice(findPackage(name)!.length)))]);
}
