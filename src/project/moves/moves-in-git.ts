import { files, paths } from "desktop-shell/page";
import { findPackage, isAsset } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { consolePanel } from "../../tools/console-lines.ts";
import { reasonOf } from "../../tools/reason.ts";
import { runGit, toIndexEntries, updateIndex } from "../git/git.ts";
import { listFiles, listProjectFiles, mayBeUnread } from "../list-files.ts";
import { readNote, writeNote } from "../notes.ts";
import { isObjectFile, listObjects } from "../scene-folder.ts";
import { withSceneLock } from "../scene-lock.ts";
import { findPresent, recordMoves } from "./asset-moves.ts";
import { readNames } from "./rewrite/names-in-files.ts";
import { replacePathsInFiles } from "./rewrite/path-replacers.ts";
import { listNamedMoves, type MovedPath } from "./rewrite/replace-paths.ts";
import { type LastSearch, searchFiles } from "./search-files.ts";

// If one user renames an asset while another one starts to use it, git merges both without a conflict, and the merged files refer
// to the old path. The new one can only be found in git's history.

/** A scene counts as renamed if its config.json was, since single objects may have been moved to another scene. */
function getMovedAsset(path: string): string | null {
	const name = findPackage(path);
	if (!name) {
		return path;
	}
	return path === `${name}/config.json` ? name : null;
}

/** A file that a commit has added, renamed or deleted. */
interface Change {
	isDeleted: boolean;
	/** Equal for equal files. */
	content: string;
	/** The old path, if it was renamed, and the new one. */
	files: string[];
	/** The same, as `getMovedAsset` knows them. */
	names: (string | null)[];
}

/** A line such as ":100644 100644 5626abf 5626abf R100	old name	new name". */
function readChange(line: string): Change {
	const [facts = "", ...names] = line.split("\t");
	const [, , , content = "", status] = facts.split(" ");
	return { isDeleted: status === "D", content, files: names, names: names.map(getMovedAsset) };
}

/** Copies of a scene have the same settings. If one is renamed while others are renamed or made, git takes one for the other. */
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

/**
 * A scene whose settings were edited in the commit that has renamed it: git only tells that they are new. But it has the same vertices,
 * in files whose names no other scene has.
 */
function findEditedScene(deleted: Change[], others: Change[]): [string, string][] {
	const [to, ...copies] = others.flatMap(({ names: [name, newName] }) => (name && !newName && isAsset(name, "scene") ? name : []));
	const vertices = others.find(
		({ files: [oldPath = "", newPath = ""] }) =>
			isDataFile(newPath) && findPackage(newPath) === to && paths.basename(oldPath) === paths.basename(newPath),
	);
	const from = vertices && findPackage(vertices.files[0]!);
	return from && to && copies.length === 0 && deleted.some(({ names }) => names[0] === from) ? [[from, to]] : [];
}

/** Branches are rarely apart for more than a year. Only equal files count as renamed: other content could be another asset. */
const logOptions = "--since=1.year.ago --topo-order --reverse --format=tformat:commit --raw --diff-filter=ADR -M100% --relative".split(" ");

/** What the history up to some commits tells: old paths → new ones, and all paths that assets have had. */
interface ReadHistory {
	commits: string[];
	renames: [oldPath: string, path: string][];
	former: string[];
}

/** What was read up to here before. Nothing after a change to another branch, or if the history was rewritten. */
async function findReadHistory(projectFolder: string, commits: string[]): Promise<ReadHistory> {
	const last = await readNote<ReadHistory>(projectFolder, "read-history");
	const listLost = () => runGit(projectFolder, ["rev-list", "--max-count=1", ...last!.commits, "--not", ...commits]);
	const isPart = last && (String(last.commits) === String(commits) || (await listLost().catch(() => "unknown")) === "");
	return isPart ? last : { commits: [], renames: [], former: [] };
}

/** Only reads commits that are new. */
async function readRenames(projectFolder: string, commits: string[]) {
	const last = await findReadHistory(projectFolder, commits);
	const renames = new Map(last.renames);
	const former = new Set(last.former);
	if (String(last.commits) === String(commits)) {
		return { renames, former };
	}
	const log = await runGit(projectFolder, ["log", ...logOptions, ...commits, "--not", ...last.commits, "--", "assets", "src"]);
	for (const commit of log.split("commit\n")) {
		const all = commit.split("\n").map(readChange);
		const changes = all.filter(({ isDeleted }) => !isDeleted);
		const deleted = all.filter(({ isDeleted }) => isDeleted);
		const moved = new Map([...changes.flatMap((change) => findMove(change, changes)), ...findEditedScene(deleted, changes)]);
		if (moved.size > 0) {
			for (const [oldPath, path] of renames) {
				renames.set(oldPath, moved.get(path) ?? path);
			}
		}
		for (const name of changes.flatMap(({ names }) => names.at(-1) ?? [])) {
			renames.delete(name); // from here on it is the name of another asset
			former.add(name);
		}
		for (const [from, to] of moved) {
			renames.set(from, to);
		}
	}
	const history: ReadHistory = { commits, renames: [...renames], former: [...former] };
	await writeNote(projectFolder, "read-history", history).catch(() => {}); // the disk may be read-only
	return { renames, former };
}

/** During a merge with conflicts, the other branch isn't part of HEAD's history yet. */
export const readTips = (projectFolder: string) => runGit(projectFolder, ["rev-parse", "--revs-only", "HEAD", "MERGE_HEAD"]);

/** Renamed assets that still exist, and whose old path isn't taken by another one. */
export async function findMovesInGit(projectFolder: string, tips?: string): Promise<MovedPath[]> {
	const { renames, former } = await readRenames(projectFolder, (tips ?? (await readTips(projectFolder))).trim().split("\n"));
	const keepingName = [...renames].filter(([oldPath, newPath]) => paths.basename(oldPath) === paths.basename(newPath));
	const folders = new Map(keepingName.map(([oldPath, newPath]) => [paths.dirname(oldPath), paths.dirname(newPath)]));
	// What one has added or renamed in a folder while the other has renamed that: the merge puts it there, and no commit tells of it.
	const followFolder = (path: string): string =>
		folders.get(path) ?? (path.includes("/") ? paths.join(followFolder(paths.dirname(path)), paths.basename(path)) : path);
	const added = [...former].filter((path) => followFolder(path) !== path && !renames.has(path));
	// Macs write "ü" as two characters where git has one.
	const decomposed = [...former].map((path): MovedPath => [path.normalize("NFD"), path]).filter(([written, path]) => written !== path);
	const all = [...renames, ...added.map((path): MovedPath => [path, path]), ...decomposed];
	const isPresent = await findPresent(projectFolder, [...all.flat(), ...all.map(([, path]) => followFolder(path))]);
	// Git leaves empty folders behind, and those with what it doesn't track.
	const inUse = new Set(all.flatMap(([path]) => (isPresent(path) ? paths.dirname(path) : [])));
	return all.flatMap(([oldPath, path]): MovedPath[] => {
		const newPath = isPresent(path) || inUse.has(paths.dirname(path)) ? path : followFolder(path);
		return isPresent(newPath) && !isPresent(oldPath) ? [[oldPath, newPath]] : [];
	});
}

/** The moves of assets to which some file of the project still refers by their old paths. */
async function findNamed(projectFolder: string, moves: MovedPath[]): Promise<MovedPath[]> {
	if (moves.length === 0) {
		return [];
	}
	const last = (await readNote<LastSearch>(projectFolder, "searched-renames")) ?? {};
	const { rewritten } = await searchFiles(last, await listProjectFiles(projectFolder), { projectFolder, moves }, replacePathsInFiles);
	const texts = await Promise.all(
		rewritten.map(async ({ path }) => readNames(paths.relative(projectFolder, path), await files.readText(path))),
	);
	await writeNote(projectFolder, "searched-renames", last);
	return [...new Set(texts.flatMap((text) => listNamedMoves(text, moves)))];
}

/**
 * When one renames a scene and the other adds the first object of a kind to it, the merge leaves that object in a folder with the old
 * name. Empty folders stay there, too, and would be offered as a scene.
 */
async function bringAdded(projectFolder: string, moves: MovedPath[]): Promise<void> {
	for (const move of moves.filter(([oldPath]) => isAsset(oldPath, "scene"))) {
		const [from, to] = move.map((path) => paths.join(projectFolder, path)) as MovedPath;
		for (const name of (await listObjects(from)).filter(isObjectFile)) {
			const path = paths.join(to, name);
			await withSceneLock(to, async () => {
				if (!(await files.exists(path))) {
					await files.createFolder(paths.dirname(path));
					await files.rename(paths.join(from, name), path);
				}
			});
		}
		(await listFiles(from)).size === 0 && !mayBeUnread(from) && (await files.removeTree(from, projectFolder));
	}
}

/** The project, and the commits up to which nothing is left to be found. */
let searched = "";

/** Those that the last search has found. */
let known: ReadonlyMap<string, string> = new Map();

/** The paths from which an asset was renamed, as far as the last search has found them. */
export const listFormerPaths = (path: string): string[] => [...known].flatMap(([oldPath, newPath]) => (newPath === path ? oldPath : []));

/** Where the disk ignores capitals, so does git, and would commit a renamed file under its old name: other systems wouldn't find it. */
export async function tellGitCapitals(projectFolder: string, moves: ReadonlyMap<string, string>): Promise<void> {
	const respelt = [...moves].filter(([oldPath, newPath]) => oldPath !== newPath && oldPath.toLowerCase() === newPath.toLowerCase());
	const isIgnored = async () =>
		(await runGit(projectFolder, ["config", "--type=bool", "--default=false", "core.ignorecase"])).trim() === "true";
	if (respelt.length === 0 || !(await isIgnored())) {
		return;
	}
	const former = new Map<string, string>();
	const present = new Map<string, string>();
	for (const [oldPath, newPath] of respelt) {
		const list = await runGit(projectFolder, ["ls-files", "--stage", "-z", "--", oldPath]);
		for (const [, id, name] of list.matchAll(/ (\w+) 0\t([^\0]+)/g)) {
			former.set(name!, "0".repeat(id!.length));
			present.set(newPath + name!.slice(oldPath.length), id!);
		}
	}
	const removed = (await toIndexEntries(projectFolder, former)).replaceAll(/(^|\0)100644/g, "$10");
	await updateIndex(projectFolder, ["--index-info"], removed + (await toIndexEntries(projectFolder, present)));
}

/** Where a file of the project is that others may have renamed. Both paths are absolute. */
export async function findInGit(projectFolder: string, path: string): Promise<string> {
	if (await files.exists(path)) {
		return path;
	}
	await recordMovesInGit(projectFolder);
	const newName = known.get(paths.relative(projectFolder, path));
	return newName ? paths.join(projectFolder, newName) : path;
}

/**
 * Adds renames from git's history to the project's list of moves, which loads and saves apply. Git only runs again after new commits.
 * Returns the renames that are new: what the open scene names is only listed if some file names it, too.
 */
export async function recordMovesInGit(projectFolder: string): Promise<MovedPath[]> {
	try {
		const commits = await readTips(projectFolder);
		const state = `${projectFolder}\n${commits}`;
		if (!commits || state === searched) {
			return [];
		}
		const moves = await findMovesInGit(projectFolder, commits).catch((error) => {
			searched = state; // otherwise each save would try again to read a history that is too long
			throw error;
		});
		await bringAdded(projectFolder, moves);
		const named = await findNamed(projectFolder, moves);
		if (named.length > 0) {
			await recordMoves(projectFolder, new Map(named), async () => []);
			const [[oldPath, newPath]] = named as [MovedPath, ...MovedPath[]]; // there is one
			const others = named.length > 1 ? ` and ${named.length - 1} more` : "";
			consolePanel.warn(
				`Files of this project still name "${oldPath}", which is "${newPath}" now${others}. Save and commit, or builds on other computers lack it.`,
			);
		} else {
			searched = state;
		}
		const added = moves.filter(([oldPath, newPath]) => known.get(oldPath) !== newPath);
		known = new Map(moves);
		return added;
	} catch (error) {
		console.warn(`Git can't tell what others have renamed: ${reasonOf(error)}`);
		return [];
	}
}
