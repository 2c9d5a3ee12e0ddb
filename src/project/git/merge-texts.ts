import { chooseFirstVersion, chooseLastVersion, parseJson } from "desktop-shell/json";
import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { joinAncestors, merge } from "../../kinds/files/merge/merge.ts";
import { toTextAsRead } from "../../kinds/files/unread-values.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import type { Sides } from "./conflicts.ts";

export interface MergedText {
	text: string;
	/** Paths of values that only the file with both versions still has. */
	lost: string[][];
}

/** Merges the versions of JSON files value by value. */
export class TextMerger {
	/** Those that an earlier file has lost. */
	private readonly _materialValues = new Set<string>();

	/** `_moves`: of assets, whose new paths don't count as edits. */
	constructor(private readonly _moves: MovedPath[]) {}

	/** The result has the format of ours. */
	merge(name: string, { before, ours, theirs }: Required<Sides<string>>): MergedText {
		const parse = (text: string) => parseJson(replaceMovedPaths(chooseFirstVersion(text), this._moves));
		// Git may have joined several ancestors already, with marks where they differ.
		const ancestors = new Set(before.flatMap((text) => [text, chooseLastVersion(text)]));
		const former = [...ancestors].map(parse).reduce(joinAncestors, undefined);
		const { value, conflicts } = merge({ before: former, ours: parse(ours), theirs: parse(theirs) });
		const [, indent] = /^\{\r?\n([\t ]+)/.exec(ours) ?? [];
		return {
			text: toTextAsRead(value as PlainRecord, indent) + (ours.endsWith("\n") ? "\n" : ""), // merging records gives one
			lost: conflicts.filter((conflict) => this._isLost(name, conflict)),
		};
	}

	/**
	 * The file of each mesh has a copy of its material. Of a value that both have changed there, one file in the trash is enough. A material
	 * that one has changed and the other taken off this mesh isn't lost.
	 */
	private _isLost(name: string, conflict: string[]): boolean {
		if (!/^(materials|multiMaterials)$/.test(conflict[0]!)) {
			return true;
		}
		const value = [paths.dirname(name), ...conflict].join("\n");
		const isKnown = this._materialValues.has(value);
		this._materialValues.add(value);
		return !isKnown && conflict.length !== 2;
	}
}
