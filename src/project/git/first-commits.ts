import { isProjectTrusted } from "../../tools/project-trust.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { runGit } from "./git.ts";

/** By the names of files, since later commits change nothing about it. */
const known = new Map<string, Promise<number[]>>();

/** The number of the commit that has added each file, the oldest being the lowest; infinite for files that were never committed. */
export async function findFirstCommits(projectFolder: string, names: string[]): Promise<number[]> {
	// A new clone is shown before the user trusts it, and until then git isn't asked.
	const key = [await isProjectTrusted(projectFolder), projectFolder, ...names].join("\n");
	const found = known.get(key) ?? readFirstCommits(projectFolder, names).catch(() => names.map(() => Number.POSITIVE_INFINITY));
	known.set(key, found);
	return found;
}

async function readFirstCommits(projectFolder: string, names: string[]): Promise<number[]> {
	const paths = names.map((name) => [name, ...listFormerPaths(name)]);
	const options = ["--reverse", "--diff-filter=A", "--no-renames", "--format=tformat:commit", "--name-only", "--relative"];
	const log = await runGit(projectFolder, ["-c", "core.quotePath=false", "log", ...options, "--", ...paths.flat()]);
	const commits = log.split("commit\n").map((commit) => commit.split("\n"));
	return paths.map((own) => {
		const index = commits.findIndex((added) => added.some((name) => own.includes(name)));
		return index < 0 ? Number.POSITIVE_INFINITY : index;
	});
}
