import { chooseFirstVersion, chooseLastVersion, parseJson } from "desktop-shell/json";
import type { PlainRecord } from "korvale";
import { joinAncestors, merge } from "../../kinds/files/merge/merge.ts";
import { toTextAsRead } from "../../kinds/files/unread-values.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import type { Sides } from "./conflicts.ts";

/** Merges the versions of a JSON file value by value. `moves`: of assets, whose new paths don't count as edits. */
export function mergeTexts({ before, ours, theirs }: Required<Sides<string>>, moves: MovedPath[]) {
	const parse = (text: string) => parseJson(replaceMovedPaths(chooseFirstVersion(text), moves));
	// Git may have joined several ancestors already, with marks where they differ.
	const ancestors = new Set(before.flatMap((text) => [text, chooseLastVersion(text)]));
	const former = [...ancestors].map(parse).reduce(joinAncestors, undefined);
	const { value, conflicts } = merge({ before: former, ours: parse(ours), theirs: parse(theirs) });
	const [, indent] = /^\{\r?\n([\t ]+)/.exec(ours) ?? [];
	return { text: toTextAsRead(value as PlainRecord, indent) + (ours.endsWith("\n") ? "\n" : ""), conflicts }; // merging records gives one
}
