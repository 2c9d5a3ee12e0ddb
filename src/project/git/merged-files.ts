import { files, paths } from "desktop-shell/page";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { ifMissing } from "../../tools/reason.ts";
import { replaceOthers } from "../replace-others.ts";
import type { Conflicts } from "./conflicts.ts";
import { writeObjects } from "./git.ts";
import { stageMerged } from "./staging.ts";

/**
 * Writes what becomes of files in conflict, but only over what is still as git has left it. Git hears of it last: whatever ends this
 * before, the conflicts are still there at the next opening.
 */
export class MergedFiles {
	private readonly _chosen = new Map<string, string>();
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
			await files.remove(path).catch(ifMissing(undefined));
		} else if (unmerged.has(name)) {
			this._chosen.set(name, id);
		} else {
			this._restored.set(name, id);
			!(await files.exists(path)) && this._chosen.set(name, id);
		}
		this._done.add(name);
	}

	/** Returns whether that has changed the file. `isContested`: the present one goes to the trash, since it holds more than the text. */
	async write(name: string, text: string, isContested: boolean): Promise<boolean> {
		const path = paths.join(this._projectFolder, name);
		const present = await files.readText(path).catch(ifMissing(""));
		if (present && !this._conflicts.untouched.has(name)) {
			return false;
		}
		const merged = withLineEndsOf(present, text);
		if (!present) {
			await files.createFolder(paths.dirname(path));
		}
		if (merged !== present) {
			await (isContested && present ? replaceOthers(path, merged) : files.write(path, merged));
		}
		this._done.add(name);
		return merged !== present;
	}

	async writeChosen(): Promise<void> {
		await writeObjects(this._projectFolder, this._chosen);
		this._chosen.clear();
	}

	async stage(): Promise<void> {
		await stageMerged(this._projectFolder, this._done, this._restored);
	}
}
