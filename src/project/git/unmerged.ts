import { files, paths } from "desktop-shell/page";
import { findPackage } from "../../assets/index.ts";
import { runGit } from "./git.ts";

// Until a merge with conflicts is committed, git's index has both versions of the files in question, and their common ancestor.

const sides = ["before", "ours", "theirs"] as const;

/**
 * The versions of a file, by their ids in git's object database. Missing if that side has removed the file. `mixed` is what git has
 * written instead of the only one: see `separateMixed`.
 */
export type ObjectIds = Partial<Record<(typeof sides)[number] | "mixed", string>>;

export interface Unmerged {
	/** By the names of files in the project. */
	versions: Map<string, ObjectIds>;
	/** After `git pull --rebase` and `git stash pop`: the user's own work, which git takes for the other side's. */
	movedCommit?: string;
}

export const isWhole = ({ ours, theirs }: ObjectIds): boolean => Boolean(ours && theirs);

export async function listUnmerged(projectFolder: string): Promise<Unmerged> {
	const entries = (await runGit(projectFolder, ["ls-files", "--unmerged", "-z"])).split("\0").filter(Boolean);
	const movedCommit = await findMovedCommit(projectFolder, entries);
	const stages = movedCommit ? (["before", "theirs", "ours"] as const) : sides;
	const versions = new Map<string, ObjectIds>();
	for (const entry of entries) {
		const [facts = "", name = ""] = entry.split("\t");
		const [, id, stage] = facts.split(" ");
		versions.set(name, { ...versions.get(name), [stages[Number(stage) - 1]!]: id });
	}
	await separateMixed(projectFolder, versions, movedCommit);
	return { versions: joinRenamed(versions), movedCommit };
}

/** The commit or stash of the user's that has made git's third versions. */
async function findMovedCommit(projectFolder: string, entries: string[]): Promise<string | undefined> {
	const ask = (...args: string[]) => runGit(projectFolder, args).catch(() => ""); // what it asks for may be missing
	if (entries.length === 0 || (await ask("rev-parse", "--revs-only", "MERGE_HEAD"))) {
		return undefined;
	}
	// REBASE_HEAD outlives the rebase.
	const gitFolder = (await ask("rev-parse", "--absolute-git-dir")).trim();
	const rebases = ["rebase-merge", "rebase-apply"].map((name) => files.exists(paths.join(gitFolder, name)));
	if ((await Promise.all(rebases)).includes(true)) {
		return "REBASE_HEAD";
	}
	const thirds = entries.flatMap((entry) => /^\d+ (\w+) 3\t/.exec(entry)?.[1] ?? []);
	const stashed = new Set((await ask("diff-tree", "-r", "refs/stash^", "refs/stash")).split(" "));
	return thirds.some((id) => stashed.has(id)) ? "refs/stash" : undefined;
}

/** The part of the name that stays the same when the folder is renamed. */
const getOwnName = (name: string): string => name.slice((findPackage(name) ?? paths.dirname(name)).length + 1);

/**
 * If both sides have renamed a file, git merges it, and takes the result for the version of both. That also happens if one has renamed the
 * scene, and the other has replaced an object by one that is much alike. Here they get the versions that their commits have.
 */
async function separateMixed(projectFolder: string, unmerged: ReadonlyMap<string, ObjectIds>, movedCommit?: string): Promise<void> {
	const renamed = [...unmerged].filter(([, ids]) => !ids.before && !isWhole(ids));
	const commits = movedCommit ? { ours: movedCommit, theirs: "HEAD" } : { ours: "HEAD", theirs: "MERGE_HEAD" };
	for (const side of renamed.length > 0 ? (["ours", "theirs"] as const) : []) {
		const tree = await runGit(projectFolder, ["ls-tree", "-r", "-z", commits[side]]).catch(() => ""); // there is no such commit
		const committed = new Map([...tree.matchAll(/ (\w+)\t([^\0]+)/g)].map(([, id, name]) => [name!, id!]));
		// This side may have it in the folder that the other has renamed.
		const findNamesakes = (name: string) => [...committed].flatMap(([other, id]) => (other.endsWith(`/${getOwnName(name)}`) ? id : []));
		for (const [name, ids] of renamed.filter(([, ids]) => ids[side])) {
			const [found, another] = committed.has(name) ? [committed.get(name)] : findNamesakes(name);
			if (found && !another && found !== ids[side]) {
				Object.assign(ids, { [side]: found, mixed: ids[side] });
			}
		}
	}
}

/** If both sides have renamed a folder, the versions of a file have different names. This brings them together. */
function joinRenamed(unmerged: ReadonlyMap<string, ObjectIds>): Map<string, ObjectIds> {
	const joined = new Map<string, ObjectIds>();
	for (const [name, ids] of [...unmerged].filter(([, ids]) => !isWhole(ids))) {
		const known = joined.get(getOwnName(name)) ?? {};
		joined.set(getOwnName(name), known);
		for (const side of sides.filter((side) => side in ids)) {
			// If two files have the same name, it isn't clear which versions belong together.
			known[side] = side in known ? "" : ids[side]!;
		}
	}
	return new Map([...unmerged].map(([name, ids]) => [name, isWhole(ids) ? ids : { ...joined.get(getOwnName(name)), mixed: ids.mixed }]));
}
