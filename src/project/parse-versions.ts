import { chooseFirstVersion, chooseSecondVersion, parseJson } from "desktop-shell/json";
import { joinList } from "../kinds/files/unordered-lists.ts";
import { isRecord } from "../kinds/files/unread-values.ts";

/**
 * What a file holds. Where git has left two versions that differ only in these lists, whose order means nothing, they get the elements
 * of both: two people who add meshes to a small scene always conflict in the lists of what throws shadows.
 */
export function parseVersions(text: string, unordered: readonly string[]): unknown {
	return joinVersions(text, unordered) ?? parseJson(text);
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
