import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import { findPackage, isAsset } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { movesName } from "../moves/asset-moves.ts";
import { diffFiles, findGitFolder, runGit, waitForGit } from "./git.ts";

// Until a merge with conflicts is committed, git's index has both versions of each file in question, and their common ancestor. But git
// guesses which files were renamed, and mixes those that are much alike. What is certain is what each side has committed.

/** Names of files → ids of what they hold in git's object database. */
export type Tree = ReadonlyMap<string, string>;

/** What two people have made of the same. It is missing where a side has removed it. */
export interface Sides<T> {
	/** After two people have merged each other's work, there may be several common ancestors. */
	before: T[];
	/** The user's own work, also where git calls it "theirs". */
	ours?: T;
	theirs?: T;
}

export interface Conflicts {
	committed: Required<Sides<Tree>>;
	/** Versions of the files that git could not merge, under the names that it has given them. */
	unmerged: ReadonlyMap<string, Sides<string>>;
	/** The files that are from git. Those that it could not merge have an empty id. */
	index: Tree;
	/** Files that stay as they are, or stay away: git could merge them, or somebody has decided. */
	done: ReadonlySet<string>;
}

/** What git's index has of files in conflict: of their common ancestor, HEAD, and the other side. */
type Stages = [before: Tree, head: Tree, other: Tree];

/** Reads lists of git's index, where files have a stage, and of commits, where they have none. */
const toTree = (list: string, stage?: string): Tree =>
	new Map([...list.matchAll(/ (\w+)(?: (\d))?\t([^\0]+)/g)].flatMap(([, id, at, name]) => (at === stage ? [[name!, id!]] : [])));

/** The commits that git merges. */
interface Merge {
	ours: string;
	theirs: string;
	/** Given where git only applies the changes of one commit, as in a rebase. Otherwise the common ancestors of both sides count. */
	before?: string;
}

/** By the file in git's folder that tells what it is doing. REBASE_HEAD doesn't: it outlives the rebase. */
const merges: Record<string, Merge> = {
	MERGE_HEAD: { ours: "HEAD", theirs: "MERGE_HEAD" },
	"rebase-merge": { ours: "REBASE_HEAD", theirs: "HEAD", before: "REBASE_HEAD^" },
	CHERRY_PICK_HEAD: { ours: "HEAD", theirs: "CHERRY_PICK_HEAD", before: "CHERRY_PICK_HEAD^" },
	REVERT_HEAD: { ours: "HEAD", theirs: "REVERT_HEAD^", before: "REVERT_HEAD" },
};

/** Undefined if git isn't merging commits. */
export async function findMerge(projectFolder: string): Promise<Merge | undefined> {
	const folder = await findGitFolder(projectFolder);
	for (const [sign, merge] of Object.entries(merges)) {
		if (await files.exists(paths.join(folder, sign))) {
			return merge;
		}
	}
	// `git merge --squash` only notes which commits the next one will replace, the newest first.
	const message = await files.readText(paths.join(folder, "SQUASH_MSG")).catch(() => "");
	const [, theirs] = /^commit (\w+)/m.exec(message) ?? [];
	return theirs ? { ours: "HEAD", theirs } : undefined;
}

/** `git stash pop` leaves no sign but its conflicts, whose versions are in the stash. */
async function findStash(projectFolder: string, versions: string[]): Promise<Merge | undefined> {
	const changes = await runGit(projectFolder, ["diff-tree", "-r", "refs/stash^", "refs/stash"]).catch(() => ""); // there is none
	const stashed = new Set(changes.split(" "));
	return versions.every((id) => stashed.has(id)) ? { ours: "refs/stash", theirs: "HEAD", before: "refs/stash^" } : undefined;
}

/** What the commits hold, and their common ancestors. */
async function readCommits(projectFolder: string, { before, ours, theirs }: Merge): Promise<Conflicts["committed"]> {
	const read = async (commit: string) => toTree(await runGit(projectFolder, ["ls-tree", "-r", "-z", commit]));
	const ancestors = before ?? (await runGit(projectFolder, ["merge-base", "--all", ours, theirs]).catch(() => "")); // there may be none
	const readAncestor = (commit: string) => read(commit).catch((): Tree => new Map()); // the first commit has no parent
	const former = await Promise.all(ancestors.trim().split("\n").map(readAncestor));
	return { before: former, ours: await read(ours), theirs: await read(theirs) };
}

/** Files whose format the editor knows. */
const isOwnFormat = (name: string): boolean =>
	findPackage(name)
		? name.endsWith(".json") || isDataFile(name)
		: name === movesName || isAsset(name, "project", "material", "nodeParticleSystemSet", "cinematic", "ragdoll", "gui");

/** Files that git could not merge, or for which that was resolved. Of other files, such as scripts, that is up to the user. */
export async function listInIndex(projectFolder: string, kind: "--unmerged" | "--resolve-undo"): Promise<string[]> {
	const entries = await runGit(projectFolder, ["ls-files", kind, "-z"]).catch(() => ""); // git refuses to work in folders of other users
	return [...entries.matchAll(/\t([^\0]+)/g)].map(([, name]) => name!).filter(isOwnFormat);
}

/**
 * In a conflict, git leaves marks in texts that both have changed. Other files are left as HEAD has them, or as the only side that still
 * has them. Those that look different now were edited since, and are done. `stages` are those of git's index.
 */
async function findDone(projectFolder: string, { ours, theirs }: Conflicts["committed"], stages: Stages): Promise<ReadonlySet<string>> {
	const [, head, other] = stages;
	const listChanged = async (side: string) => {
		const options = ["--name-only", "--no-renames", "--diff-filter=MD", "--relative", "-z"];
		return (await diffFiles(projectFolder, [...options, side])).split("\0");
	};
	const sinceOther = (await listChanged("--theirs")).filter((name) => !head.has(name));
	// What both sides have is in conflict, or merged by git, or somebody has decided about it.
	const inBoth = [...ours.keys()].filter((name) => theirs.has(name) && !stages.some((stage) => stage.has(name)));
	const resolved = await listInIndex(projectFolder, "--resolve-undo");
	const done = new Set([...inBoth, ...resolved, ...(await listChanged("--ours")), ...sinceOther]);
	const marked = [...head.keys()].filter((name) => other.has(name) && !isDataFile(name));
	for await (const { name, content } of readFiles(projectFolder, marked)) {
		const text = content instanceof Error ? "" : decodeText(content);
		chooseFirstVersion(text) === text ? done.add(name) : done.delete(name);
	}
	return done;
}

export async function readConflicts(projectFolder: string): Promise<Conflicts> {
	await waitForGit(projectFolder);
	const list = await runGit(projectFolder, ["ls-files", "--stage", "-z"]);
	const [merged, ...stages] = ["0", "1", "2", "3"].map((stage) => toTree(list, stage)) as [Tree, ...Stages];
	const [before, head, other] = stages;
	const merge = (await findMerge(projectFolder)) ?? (await findStash(projectFolder, [...before.values(), ...other.values()]));
	const [ours, theirs] = merge?.theirs === "HEAD" ? [other, head] : [head, other];
	const commits = merge && (await readCommits(projectFolder, merge));
	// Where git doesn't tell what it merges, or one side has the project in another folder, its index has to do.
	const complete = (stage: Tree): Tree => new Map([...merged, ...stage]);
	const isKnown = commits && commits.ours.size > 0 && commits.theirs.size > 0;
	const committed = isKnown ? commits : { before: [complete(before)], ours: complete(ours), theirs: complete(theirs) };
	const done = await findDone(projectFolder, committed, stages);
	const names = stages.flatMap((stage) => [...stage.keys()]).filter((name) => isOwnFormat(name) && !done.has(name));
	return {
		committed,
		unmerged: new Map(
			names.map((name) => [name, { before: [before.get(name) ?? []].flat(), ours: ours.get(name), theirs: theirs.get(name) }]),
		),
		index: new Map([...merged, ...names.map((name): [string, string] => [name, ""])]),
		done,
	};
}
