import { chooseFirstVersion, chooseSecondVersion, parseJson } from "desktop-shell/json";
import { mergeRules } from "../kinds/files/merge/rules.ts";
import { joinList } from "../kinds/files/unordered-lists.ts";
import { isRecord } from "../kinds/files/unread-values.ts";

/**
 * What a file holds. Where git has left two versions that differ only in these lists, whose order means nothing, they get the elements
 * of both: two people who add meshes to a small scene always conflict in the lists of what throws shadows.
 */
export function parseVersions(text: string): unknown {
	const joined = joinVersions(text, [...mergeRules.unordered]);
	if (joined) {
		return joined;
	}
	try {
		return parseJson(text);
	} catch (error) {
		const name = chooseFirstVersion(text) === text ? null : readObjectName(text);
		// Nobody knows an object by the name of its file.
		throw name ? new Error(`it holds two versions of "${name}" that git could not merge`) : error;
	}
}

/** What the object in a file of a scene folder is called, also where git has left two versions. */
export function readObjectName(text: string): string | null {
	try {
		const record = JSON.parse(chooseFirstVersion(text));
		const name: unknown = record.name ?? record.meshes?.[0]?.name;
		return typeof name === "string" ? name : null;
	} catch {
		return null;
	}
}

function joinVersions(text: string, unordered: readonly string[]): unknown {
	const versions = [chooseFirstVersion(text), chooseSecondVersion(text)];
	if (unordered.length === 0 || versions[0] === text) {
		return null;
	}
	try {
		const [first, second]: unknown[] = versions.map((version) => JSON.parse(version));
		if (!isRecord(first) || !isRecord(second)) {
			return null;
		}
		const lists = unordered.filter((key) => Array.isArray(first[key]) && Array.isArray(second[key]));
		const joined = Object.fromEntries(lists.map((key) => [key, joinList(first[key], [], second[key])]));
		return JSON.stringify({ ...first, ...joined }) === JSON.stringify({ ...second, ...joined }) ? { ...first, ...joined } : null;
	} catch {
		return null;
	}
}
