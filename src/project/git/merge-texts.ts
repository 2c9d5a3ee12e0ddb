import { chooseFirstVersion, chooseLastVersion, parseJson } from "desktop-shell/json";
import type { PlainRecord } from "korvale";
import { joinAncestors, type Merged, merge } from "../../kinds/files/merge/merge.ts";
import { toTextAsRead } from "../../kinds/files/unread-values.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import type { Sides } from "./conflicts.ts";

export interface MergedText extends Pick<Merged, "conflicts"> {
	text: string;
	before?: PlainRecord;
}

/** Merges the versions of a JSON file value by value, in the format of ours. New paths of `moves` don't count as edits. */
export function mergeTexts({ before, ours, theirs }: Required<Sides<string>>, moves: MovedPath[]): MergedText {
	const parse = (text: string) => parseJson(replaceMovedPaths(text, moves));
	// Git has joined several ancestors already, with marks where they differ.
	const ancestors = new Set(before.flatMap((text) => [chooseFirstVersion(text), chooseLastVersion(text)]));
	const former = [...ancestors].map(parse).reduce(joinAncestors, undefined);
	const { value, conflicts } = merge({ before: former, ours: parse(chooseFirstVersion(ours)), theirs: parse(chooseFirstVersion(theirs)) });
	const [, indent] = /^\{\r?\n([\t ]+)/.exec(ours) ?? [];
	const text = toTextAsRead(value as PlainRecord, indent) + (ours.endsWith("\n") ? "\n" : ""); // merging records gives a record
	return { text, conflicts, before: former as PlainRecord | undefined }; // which was a record, too
}
