import { chooseFirstVersion } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import { findPackage, isAsset } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { findGitFolder, runGit, waitForGit } from "./git.ts";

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

/** Reads lists of git's index, where files have a stage, and of commits, where they have none. */
const toTree = (list: string, stage?: string): Tree =>
	new Map([...list.matchAll(/ (\w+)(?: (\d))?\t([^\0]+)/g)].flatMap(([, id, at, name]) => (at === stage ? [[name!, id!]] : [])));

/** The commits that git merges. */
interface Merge {
	ours: string;
	theirs: string;
	/** Where git applies what one commit has changed to another. Otherwise it joins two histories, with all that they have changed. */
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

/** `git stash pop` leaves no sign but its conflicts, whose versions are all in one of the stashes. */
async function findStash(projectFolder: string, versions: string[]): Promise<Merge | undefined> {
	const stashes = await runGit(projectFolder, ["stash", "list", "--format=%H"]);
	for (const ours of stashes.split("\n").filter(Boolean)) {
		const before = `${ours}^`;
		const stashed = new Set((await runGit(projectFolder, ["diff-tree", "-r", before, ours])).split(" "));
		if (versions.every((id) => stashed.has(id))) {
			return { ours, theirs: "HEAD", before };
		}
	}
	return undefined;
}

/** What the commits hold, and their common ancestors. */
async function readCommits(projectFolder: string, { before, ours, theirs }: Merge): Promise<Conflicts["committed"]> {
	const read = async (commit: string) => toTree(await runGit(projectFolder, ["ls-tree", "-r", "-z", commit]));
	const ancestors = before ?? (await runGit(projectFolder, ["merge-base", "--all", ours, theirs]).catch(() => "")); // there may be none
	const former = ancestors
		.trim()
		.split("\n")
		.map((commit) => read(commit).catch((): Tree => new Map())); // the first commit has no parent
	return { before: await Promise.all(former), ours: await read(ours), theirs: await read(theirs) };
}

/**
 * The files on which somebody has worked since git has left them there. Git leaves marks in texts that both have changed. All other files
 * are those of HEAD, or the only version.
 */
async function findTouched(projectFolder: string, head: Tree, other: Tree): Promise<ReadonlySet<string>> {
	const listChanged = async (side: string) => {
		const options = ["--name-only", "--no-renames", "--diff-filter=MD", "--relative", "-z"];
		return (await runGit(projectFolder, ["diff", ...options, side])).split("\0");
	};
	const sinceOther = (await listChanged("--theirs")).filter((name) => !head.has(name));
	const touched = new Set([...(await listChanged("--ours")), ...sinceOther]);
	const marked = [...head.keys()].filter((name) => other.has(name) && !isDataFile(name));
	for await (const { name, content } of readFiles(projectFolder, marked)) {
		const text = content instanceof Error ? "" : decodeText(content);
		chooseFirstVersion(text) === text ? touched.add(name) : touched.delete(name);
	}
	return touched;
}

/** Files whose format the editor knows. */
const isOwnFormat = (name: string): boolean =>
	findPackage(name)
		? name.endsWith(".json") || isDataFile(name)
		: isAsset(name, "project", "material", "nodeParticleSystemSet", "cinematic", "ragdoll", "gui");

/** Files that git could not merge, or for which that was resolved. Of other files, such as scripts, that is up to the user. */
export async function listInIndex(projectFolder: string, kind: "--unmerged" | "--resolve-undo"): Promise<string[]> {
	const entries = await runGit(projectFolder, ["ls-files", kind, "-z"]).catch(() => ""); // git refuses to work in folders of other users
	return [...entries.matchAll(/\t([^\0]+)/g)].map(([, name]) => name!).filter(isOwnFormat);
}

export async function readConflicts(projectFolder: string): Promise<Conflicts> {
	await waitForGit(projectFolder);
	const index = await runGit(projectFolder, ["ls-files", "--stage", "-z"]);
	const [merged, before, head, other] = ["0", "1", "2", "3"].map((stage) => toTree(index, stage)) as [Tree, Tree, Tree, Tree];
	const merge = (await findMerge(projectFolder)) ?? (await findStash(projectFolder, [...before.values(), ...other.values()]));
	const [ours, theirs] = merge?.theirs === "HEAD" ? [other, head] : [head, other];
	const commits = merge && (await readCommits(projectFolder, merge));
	// Where git doesn't tell what it merges, or one side has the project in another folder, its index has to do.
	const complete = (stage: Tree): Tree => new Map([...merged, ...stage]);
	const isKnown = commits && commits.ours.size > 0 && commits.theirs.size > 0;
	const committed = isKnown ? commits : { before: [complete(before)], ours: complete(ours), theirs: complete(theirs) };
	const versions = new Set([...committed.before, committed.ours, committed.theirs].flatMap((tree) => [...tree.values()]));
	const joined = [...merged].flatMap(([name, id]) => (versions.has(id) ? [] : name));
	const inConflict = new Set([...before.keys(), ...head.keys(), ...other.keys()]);
	// What both still have is in conflict, or merged by git, or somebody has since decided about it.
	const inBoth = [...committed.ours.keys()].filter((name) => committed.theirs.has(name) && !inConflict.has(name));
	const resolved = await listInIndex(projectFolder, "--resolve-undo");
	const done = new Set([...(await findTouched(projectFolder, head, other)), ...joined, ...inBoth, ...resolved]);
	const names = [...inConflict].filter((name) => isOwnFormat(name) && !done.has(name));
	return {
		committed,
		unmerged: new Map(
			names.map((name) => [name, { before: [before.get(name) ?? []].flat(), ours: ours.get(name), theirs: theirs.get(name) }]),
		),
		index: new Map([...merged, ...names.map((name): [string, string] => [name, ""])]),
		done,
	};
}
