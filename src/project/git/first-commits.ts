import { isProjectTrusted } from "../../tools/project-trust.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { runGit } from "./git.ts";

/** By the names of files, since later commits change nothing about it. */
const known = new Map<string, Promise<ReadonlyMap<string, number>>>();

/**
 * The number of the commit that has added each file, the oldest being the lowest; infinite for files that were never committed. Git
 * reads its whole history for that, so ask once for all files.
 */
export async function findFirstCommits(projectFolder: string, names: string[]): Promise<ReadonlyMap<string, number>> {
	// A new clone is shown before the user trusts it, and until then git isn't asked.
	const key = [await isProjectTrusted(projectFolder), projectFolder, ...names].join("\n");
	const found = known.get(key) ?? readFirstCommits(projectFolder, names);
	known.set(key, found);
	return found;
}

async function readFirstCommits(projectFolder: string, names: string[]): Promise<ReadonlyMap<string, number>> {
	const paths = new Map(names.map((name) => [name, [name, ...listFormerPaths(name)]]));
	const options = ["--reverse", "--diff-filter=A", "--no-renames", "--format=tformat:commit", "--name-only", "--relative", "--stdin"];
	const input = ["--", ...[...paths.values()].flat()].join("\n");
	const log = names.length > 0 ? await runGit(projectFolder, ["log", ...options], input).catch(() => "") : "";
	const added = new Map<string, number>();
	for (const [index, commit] of log.split("commit\n").entries()) {
		for (const name of commit.split("\n").filter((name) => !added.has(name))) {
			added.set(name, index);
		}
	}
	return new Map([...paths].map(([name, own]) => [name, Math.min(...own.map((path) => added.get(path) ?? Number.POSITIVE_INFINITY))]));
}
