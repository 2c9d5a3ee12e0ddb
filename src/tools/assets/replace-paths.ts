/** A moved asset: its old path in the project, and where it is now. */
export type AssetMove = [oldPath: string, moved: { newRelativePath: string }];

/** As a text stands between the quotes of a JSON file. */
const escapeForJson = (text: string) => JSON.stringify(text).slice(1, -1);
const escapeForPattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");

/**
 * Lets a JSON text name moved assets by their new paths. A path must begin where a reference begins and end where it
 * ends, or go on with "/": "a.ts" is not meant by "data.ts", nor "sky.hdr" by "sky.hdr.env". All moves happen in one
 * pass, so that what one has written another doesn't change.
 */
export function replaceMovedPaths(text: string, moves: AssetMove[]): string {
	const targets = new Map<string, string>();
	for (const [oldPath, { newRelativePath }] of moves) {
		targets.set(escapeForJson(oldPath), escapeForJson(newRelativePath));
		// Scripts are known by their paths below the source folder.
		if (oldPath.startsWith("src/") && newRelativePath.startsWith("src/")) {
			targets.set(escapeForJson(oldPath.slice(4)), escapeForJson(newRelativePath.slice(4)));
		}
	}
	if (targets.size === 0) {
		return text;
	}
	const longestFirst = [...targets.keys()].sort((a, b) => b.length - a.length);
	const pattern = new RegExp(`(?<=["'\`(=,;|]|^)(?:${longestFirst.map(escapeForPattern).join("|")})(?=["'\`)=,;|/?#\\\\]|$)`, "gm");
	return text.replace(pattern, (found) => targets.get(found)!);
}
