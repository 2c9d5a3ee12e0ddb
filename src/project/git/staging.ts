import { reasonOf } from "../../tools/reason.ts";
import { findMerge } from "./conflicts.ts";
import { runGit, waitForGit } from "./git.ts";

// Git's index remembers which conflicts are resolved, also if the editor starts again before the merge is committed.

const stageFiles = (projectFolder: string, names: Iterable<string>): Promise<string> =>
	runGit(projectFolder, ["update-index", "--add", "--remove", "-z", "--stdin"], [...names, ""].join("\0"));

/** Tells git that these files are merged. `restored`: those that it had removed, with the ids of their versions. */
export async function stageMerged(projectFolder: string, names: Iterable<string>, restored: ReadonlyMap<string, string>): Promise<void> {
	await waitForGit(projectFolder);
	if (restored.size > 0) {
		const prefix = (await runGit(projectFolder, ["rev-parse", "--show-prefix"])).trim();
		// For a moment they are in conflict, too, so that git lists them with the others that were resolved.
		const entries = [...restored].flatMap(([name, id]) => [2, 0].map((stage) => `100644 ${id} ${stage}\t${prefix}${name}\0`));
		await runGit(projectFolder, ["update-index", "-z", "--index-info"], entries.join(""));
	}
	await stageFiles(projectFolder, names);
}

/** Tells git what was saved since of files that were in conflict: `git commit` would take them as they were merged. */
export async function stageSaved(projectFolder: string, console: Pick<Console, "warn">): Promise<void> {
	try {
		const resolved = await runGit(projectFolder, ["ls-files", "--resolve-undo", "-z"]);
		// Git keeps the list for some time after the merge.
		if (resolved && (await findMerge(projectFolder))) {
			await waitForGit(projectFolder);
			await stageFiles(projectFolder, new Set([...resolved.matchAll(/\t([^\0]+)/g)].map(([, name]) => name!)));
		}
	} catch (error) {
		console.warn(`Everything is saved, but git would commit merged files as they were before: ${reasonOf(error)}. Add them there.`);
	}
}
