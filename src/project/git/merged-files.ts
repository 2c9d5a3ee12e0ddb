import { files, paths } from "desktop-shell/page";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { ifMissing, reasonOf } from "../../tools/reason.ts";
import { replaceOthers } from "../replace-others.ts";
import { findMerge, listInIndex, type Tree } from "./conflicts.ts";
import { toIndexEntries, updateIndex, writeObjects } from "./git.ts";

/** Git's index remembers which conflicts are resolved, also when the editor starts again before the merge is committed. */
const stage = (projectFolder: string, names: Iterable<string>): Promise<void> =>
	updateIndex(projectFolder, ["--add", "--remove", "--stdin"], [...names, ""].join("\0"));

/** Tells git what was saved since of files that were in conflict: `git commit` would take them as they were merged. */
export async function stageSaved(projectFolder: string, console: Pick<Console, "warn">): Promise<void> {
	const resolved = await listInIndex(projectFolder, "--resolve-undo");
	try {
		// Git keeps this list for some time after the merge.
		if (resolved.length > 0 && (await findMerge(projectFolder))) {
			await stage(projectFolder, resolved);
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
	/** The files that are as they should be, or gone, with the ids of versions that were taken as a whole. */
	private readonly _done = new Map<string, string | undefined>();

	constructor(
		private readonly _projectFolder: string,
		private readonly _index: Tree,
	) {}

	/** Gives files one of the versions that git has, by its id. Those without one go, but only when all others are there. */
	async place(versions: ReadonlyMap<string, string | undefined>): Promise<void> {
		const toPath = (name: string) => paths.join(this._projectFolder, name);
		const changed = [...versions].filter(([name, id]) => this._index.get(name) !== id);
		const written = new Map<string, string>();
		for (const [name, id] of changed) {
			this._done.set(name, id);
			if (id && (this._index.has(name) || !(await files.exists(toPath(name))))) {
				written.set(name, id);
			}
		}
		await writeObjects(this._projectFolder, written);
		const removed = changed.flatMap(([name, id]) => (id ? [] : name));
		await Promise.all(removed.map((name) => files.remove(toPath(name)).catch(ifMissing(undefined))));
	}

	/** Returns whether that has changed the file. `isContested`: the present one holds more than the text, and goes to the trash. */
	async write(name: string, text: string, isContested: boolean): Promise<boolean> {
		const path = paths.join(this._projectFolder, name);
		const present = await files.readText(path).catch(ifMissing(""));
		const merged = withLineEndsOf(present, text);
		if (present && !this._index.has(name)) {
			return false;
		}
		if (merged !== present) {
			await files.createFolder(paths.dirname(path));
			await (isContested && present ? replaceOthers(path, merged) : files.write(path, merged));
		}
		this._done.set(name, undefined);
		return merged !== present;
	}

	async tellGit(): Promise<void> {
		// Git only remembers files as resolved that were in conflict. Those that it had removed without one get a conflict for a moment.
		const restored = new Map([...this._done].flatMap(([name, id]) => (id && !this._index.has(name) ? [[name, id]] : [])));
		await updateIndex(this._projectFolder, ["--index-info"], await toIndexEntries(this._projectFolder, restored, 2));
		await stage(this._projectFolder, this._done.keys());
	}
}
