import { files, paths } from "desktop-shell/page";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { ifMissing, reasonOf } from "../../tools/reason.ts";
import { listFiles } from "../list-files.ts";
import { replaceOthers } from "../replace-others.ts";
import { type Conflicts, findMerge } from "./conflicts.ts";
import { runGit, updateIndex, writeObjects } from "./git.ts";

/** Git's index remembers which conflicts are resolved, also when the editor starts again before the merge is committed. */
const stage = (projectFolder: string, names: Iterable<string>): Promise<void> =>
	updateIndex(projectFolder, ["--add", "--remove", "--stdin"], [...names, ""].join("\0"));

/** Tells git what was saved since of files that were in conflict: `git commit` would take them as they were merged. */
export async function stageSaved(projectFolder: string, console: Pick<Console, "warn">): Promise<void> {
	try {
		const resolved = await runGit(projectFolder, ["ls-files", "--resolve-undo", "-z"]);
		// Git keeps this list for some time after the merge.
		if (resolved && (await findMerge(projectFolder))) {
			await stage(projectFolder, new Set([...resolved.matchAll(/\t([^\0]+)/g)].map(([, name]) => name!)));
		}
	} catch (error) {
		console.warn(`Everything is saved, but git would commit merged files as they were before: ${reasonOf(error)}. Add them there.`);
	}
}

/**
 * Writes what becomes of files in conflict, but only over what is still as git has left it. Git hears of it last: whatever ends this
 * before, the conflicts are still there at the next opening.
 */
export class MergedFiles {
	private readonly _chosen = new Map<string, string>();
	private readonly _removed = new Set<string>();
	/** Files that git had removed. */
	private readonly _restored = new Map<string, string>();
	private readonly _done = new Set<string>();

	constructor(
		private readonly _projectFolder: string,
		private readonly _conflicts: Conflicts,
	) {}

	/** Gives a file one of the versions that git has, by its id. Without one, the file goes. */
	async choose(name: string, id?: string): Promise<void> {
		const { unmerged, merged, untouched } = this._conflicts;
		const path = paths.join(this._projectFolder, name);
		if (unmerged.has(name) ? !untouched.has(name) : !id || merged.has(name)) {
			return;
		}
		if (!id) {
			this._removed.add(name);
		} else if (unmerged.has(name)) {
			this._chosen.set(name, id);
		} else {
			this._restored.set(name, id);
			!(await files.exists(path)) && this._chosen.set(name, id);
		}
		this._done.add(name);
	}

	/** Returns whether that has changed the file. `isContested`: the present one holds more than the text, and goes to the trash. */
	async write(name: string, text: string, isContested: boolean): Promise<boolean> {
		const path = paths.join(this._projectFolder, name);
		const present = await files.readText(path).catch(ifMissing(""));
		const merged = withLineEndsOf(present, text);
		if (present && !this._conflicts.untouched.has(name)) {
			return false;
		}
		if (merged !== present) {
			await files.createFolder(paths.dirname(path));
			await (isContested && present ? replaceOthers(path, merged) : files.write(path, merged));
		}
		this._done.add(name);
		return merged !== present;
	}

	async writeChosen(): Promise<void> {
		await writeObjects(this._projectFolder, this._chosen);
		this._chosen.clear();
	}

	/** `formerScenes`: folders of renamed scenes. Git leaves them behind, and they would be offered as scenes. */
	async finish(formerScenes: string[]): Promise<void> {
		for (const name of this._removed) {
			await files.remove(paths.join(this._projectFolder, name)).catch(ifMissing(undefined));
		}
		for (const folder of formerScenes.map((name) => paths.join(this._projectFolder, name))) {
			(await listFiles(folder)).size === 0 && (await files.removeTree(folder, this._projectFolder));
		}
		if (this._restored.size > 0) {
			// For a moment these are in conflict, too, so that git notes them with the others that were resolved.
			const prefix = (await runGit(this._projectFolder, ["rev-parse", "--show-prefix"])).trim();
			const entries = [...this._restored].flatMap(([name, id]) => [2, 0].map((stage) => `100644 ${id} ${stage}\t${prefix}${name}\0`));
			await updateIndex(this._projectFolder, ["--index-info"], entries.join(""));
		}
		await stage(this._projectFolder, this._done);
	}
}
