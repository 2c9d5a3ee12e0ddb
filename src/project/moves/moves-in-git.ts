import { files, paths, processes } from "desktop-shell/page";
import { findPackage, isAsset, namesOthers } from "../../assets/index.ts";
import { digestText } from "../../tools/digest.ts";
import { temporaryDirectoryName } from "../../tools/project.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { reasonOf } from "../../tools/reason.ts";
import { listFiles } from "../export/files.ts";
import { findMoved, recordMoves } from "./asset-moves.ts";
import { replacePathsInFiles } from "./rewrite/path-replacers.ts";
import { listNamedMoves, type MovedPath } from "./rewrite/replace-paths.ts";

// One renames an asset, and another uses it for the first time in his own clone: no file of the two is in conflict, and after the
// merge something names an asset that isn't there. Only git knows where it went.

/** Branches that were apart for longer are not looked for. */
const period = "1 year ago";

const isInGit = async (folder: string): Promise<boolean> =>
	(await files.exists(paths.join(folder, ".git"))) || (paths.dirname(folder) !== folder && isInGit(paths.dirname(folder)));

async function runGit(cwd: string, ...args: string[]): Promise<string> {
	const { code, stdout, stderr } = await processes.run("git", args, { cwd, timeout: 10_000 }).result;
	if (code !== 0) {
		throw new Error(stderr.trim() || `git ended with status ${code}`);
	}
	return stdout;
}

/** A scene is known by its settings: its objects may have gone to another one. */
const getMovedAsset = (path: string): string | null => {
	const name = findPackage(path);
	return name ? (path === `${name}/config.json` ? name : null) : path;
};

/** A changed file in a commit. `content`: equal for files that git can't tell apart. */
interface Change {
	content: string;
	names: (string | null)[];
}

function readChange(line: string): Change {
	const [content = "", ...names] = line.split("\t");
	return { content, names: names.map(getMovedAsset) };
}

/** Copies of a scene have the same settings. If several were renamed at once, git takes one for the other. */
function findMove(change: Change, all: Change[]): [string, string][] {
	const [from, to] = change.names;
	if (!from || !to) {
		return [];
	}
	const isGuess =
		isAsset(from, "scene") &&
		paths.basename(from) !== paths.basename(to) &&
		all.some((other) => other !== change && other.content === change.content);
	return isGuess ? [] : [[from, to]];
}

/** Old paths → present ones, of assets that only changed their names: other content could be another asset. */
async function readRenames(projectFolder: string, commits: string[]): Promise<Map<string, string>> {
	const options = [
		"--topo-order",
		"--reverse",
		`--since=${period}`,
		"--format=tformat:commit",
		"--raw",
		"--diff-filter=AR",
		"-M100%",
		"--relative",
	];
	const log = await runGit(projectFolder, "-c", "core.quotePath=false", "log", ...options, ...commits, "--", "assets", "src");
	const renames = new Map<string, string>();
	for (const commit of log.split("commit\n")) {
		const changes = commit.split("\n").map(readChange);
		const moved = new Map(changes.flatMap((change) => findMove(change, changes)));
		for (const [oldPath, path] of moved.size > 0 ? renames : []) {
			renames.set(oldPath, moved.get(path) ?? path);
		}
		for (const { names } of changes) {
			renames.delete(names.at(-1) ?? ""); // from here on it is the name of another asset
		}
		for (const [from, to] of moved) {
			renames.set(from, to);
		}
	}
	return renames;
}

/** The last search that found nothing: for which moves (a digest), and when. Files that have not changed since need no second one. */
interface FinishedSearch {
	moves: number;
	time: number;
}

/** In milliseconds. A disk in the network can have another clock. */
const clockTolerance = 60_000;

/** Those that some file of the project still expects at their old paths. */
async function findNamed(projectFolder: string, moves: MovedPath[]): Promise<MovedPath[]> {
	const knownPath = paths.join(projectFolder, temporaryDirectoryName, "searched-renames.json");
	const known = await files.readJson<FinishedSearch | null>(knownPath).catch(() => null);
	const search: FinishedSearch = { moves: digestText(JSON.stringify(moves)), time: Date.now() - clockTolerance };
	const since = known?.moves === search.moves ? known.time : 0;
	const listed = moves.length > 0 ? [...(await listFiles(paths.join(projectFolder, "assets")))] : [];
	const names = listed.flatMap(([name, { modified }]) => (modified >= since ? [`assets/${name}`] : [])).filter(namesOthers);
	if (names.length === 0) {
		return [];
	}
	const request = { moves, paths: names.map((name) => paths.join(projectFolder, name)), isTrial: true };
	const { rewritten, failures } = await replacePathsInFiles(request);
	const texts = await Promise.all(rewritten.map(({ path }) => files.readText(path)));
	const named = [...new Set(texts.flatMap((text) => listNamedMoves(text, moves)))];
	const isPresent = await Promise.all(named.map(([, { newRelativePath }]) => files.exists(paths.join(projectFolder, newRelativePath))));
	const found = named.filter((_, index) => isPresent[index]);
	if (found.length + failures.length === 0) {
		await files.createFolder(paths.dirname(knownPath));
		await files.write(knownPath, JSON.stringify(search));
	}
	return found;
}

/** Of the project that is open, and up to which commits. */
let searched = { projectFolder: "", commits: "" };

/** Whoever loads or saves finds them from now on as if they had been moved here. Git is asked again only after new commits. */
export async function recordMovesInGit(projectFolder: string): Promise<void> {
	// What a project says of itself can make git run programs.
	if (!(await isProjectTrusted(projectFolder)) || !(await isInGit(projectFolder))) {
		return;
	}
	if (searched.projectFolder !== projectFolder) {
		searched = { projectFolder, commits: "" };
	}
	let commits = "";
	try {
		// While a merge is in conflict, theirs is no part of the history yet.
		commits = await runGit(projectFolder, "rev-parse", "--revs-only", "HEAD", "MERGE_HEAD");
		if (!commits || commits === searched.commits) {
			return;
		}
		const renames = await readRenames(projectFolder, commits.trim().split("\n"));
		const named = await findNamed(projectFolder, await findMoved(projectFolder, renames));
		if (named.length > 0) {
			const moves = new Map(named.map(([oldPath, { newRelativePath }]) => [oldPath, newRelativePath]));
			await recordMoves(projectFolder, moves, async () => []);
		} else {
			searched.commits = commits;
		}
	} catch (error) {
		searched.commits = commits; // a long history would let each save wait again
		console.warn(`Git can't tell what others have renamed: ${reasonOf(error)}`);
	}
}
