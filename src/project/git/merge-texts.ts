import { chooseFirstVersion, chooseLastVersion, parseJson } from "desktop-shell/json";
import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { joinAncestors, merge } from "../../kinds/files/merge/merge.ts";
import { toTextAsRead } from "../../kinds/files/unread-values.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import type { Conflicts, Sides } from "./conflicts.ts";
import { runGit } from "./git.ts";

export interface MergedText {
	text: string;
	/** Paths of values that only the file with both versions still has. */
	lost: string[][];
}

/** Merges the versions of JSON files value by value. */
export class TextMerger {
	/** Values of materials that an earlier file has lost: with that one in the trash, the others don't have to be there. */
	private readonly _known = new Set<string>();

	/** `_moves`: of assets, whose new paths don't count as edits. */
	constructor(
		private readonly _projectFolder: string,
		private readonly _unmerged: Conflicts["unmerged"],
		private readonly _moves: MovedPath[],
	) {}

	/** The result has the format of ours. */
	async merge(name: string, { before, ours, theirs }: Required<Sides<string>>): Promise<MergedText> {
		const parse = (text: string) => parseJson(replaceMovedPaths(chooseFirstVersion(text), this._moves));
		// Git may have joined several ancestors already, with marks where they differ.
		const ancestors = new Set(before.flatMap((text) => [text, chooseLastVersion(text)]));
		const former = [...ancestors].map(parse).reduce(joinAncestors, undefined) as PlainRecord | undefined; // all are records
		const { value, conflicts } = merge({ before: former, ours: parse(ours), theirs: parse(theirs) });
		const lost: string[][] = [];
		for (const conflict of conflicts) {
			if (await this._isLost(name, conflict, former)) {
				lost.push(conflict);
			}
		}
		const [, indent] = /^\{\r?\n([\t ]+)/.exec(ours) ?? [];
		return { text: toTextAsRead(value as PlainRecord, indent) + (ours.endsWith("\n") ? "\n" : ""), lost }; // merging records gives one
	}

	/** The file of each mesh has a copy of its material. What one side has made of that may also be in others. */
	private async _isLost(name: string, conflict: string[], before?: PlainRecord): Promise<boolean> {
		const [list = "", id, ...inside] = conflict;
		if (!/^(materials|multiMaterials)$/.test(list) || id === undefined) {
			return true;
		}
		const folder = paths.dirname(name);
		const value = [folder, ...conflict].join("\n");
		if (this._known.has(value)) {
			return false;
		}
		this._known.add(value);
		const wasWorn = before?.[list]?.some((material: PlainRecord) => material.id === id);
		return (inside.length > 0 && wasWorn) || !(await this._isWornElsewhere(folder, id));
	}

	/** In a file that git has merged itself. */
	private async _isWornElsewhere(folder: string, materialId: string): Promise<boolean> {
		const search = ["grep", "--files-with-matches", "-z", "--fixed-strings", `"id": ${JSON.stringify(materialId)}`, "--", folder];
		const found = await runGit(this._projectFolder, search).catch(() => ""); // it fails when there is none
		return found.split("\0").some((file) => file && !this._unmerged.has(file));
	}
}
