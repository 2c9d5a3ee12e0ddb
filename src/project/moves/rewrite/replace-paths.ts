/** A moved asset: its old path in the project, and where it is now. */
export type MovedPath = [oldPath: string, moved: { newRelativePath: string }];

/** As a text stands between the quotes of a JSON file. */
const escapeForJson = (text: string) => JSON.stringify(text).slice(1, -1);
const escapeForPattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&");

interface Branch {
	isEnd?: true;
	next: Map<string, Branch>;
}

/** Matches the longest of the texts. Like letters at their beginnings are looked at once, however many texts there are. */
function toPattern(texts: Iterable<string>): string {
	const root: Branch = { next: new Map() };
	for (const text of texts) {
		let branch = root;
		for (const letter of text) {
			const next = branch.next.get(letter) ?? { next: new Map() };
			branch.next.set(letter, next);
			branch = next;
		}
		branch.isEnd = true;
	}
	const write = ({ isEnd, next }: Branch): string => {
		const branches = [...next].map(([letter, branch]) => escapeForPattern(letter) + write(branch));
		if (branches.length === 0) {
			return "";
		}
		return branches.length === 1 && !isEnd ? branches[0]! : `(?:${branches.join("|")})${isEnd ? "?" : ""}`;
	};
	return write(root);
}

interface Replacement {
	pattern: RegExp;
	/** By what the pattern finds. */
	targets: Map<string, { text: string; move: MovedPath }>;
}

/** One list of moves goes over thousands of files. */
const replacements = new WeakMap<MovedPath[], Replacement | null>();

function prepare(moves: MovedPath[]): Replacement | null {
	const targets: Replacement["targets"] = new Map();
	for (const move of moves) {
		const [oldPath, { newRelativePath }] = move;
		targets.set(escapeForJson(oldPath), { text: escapeForJson(newRelativePath), move });
		// Scripts are known by their paths below the source folder.
		if (oldPath.startsWith("src/") && newRelativePath.startsWith("src/")) {
			targets.set(escapeForJson(oldPath.slice(4)), { text: escapeForJson(newRelativePath.slice(4)), move });
		}
	}
	const pattern = new RegExp(`(?<=["'\`(=,;|]|^)(?:${toPattern(targets.keys())})(?=["'\`)=,;|/?#\\\\]|$)`, "gm");
	return targets.size > 0 ? { pattern, targets } : null;
}

function getReplacement(moves: MovedPath[]): Replacement | null {
	let replacement = replacements.get(moves);
	if (replacement === undefined) {
		replacement = prepare(moves);
		replacements.set(moves, replacement);
	}
	return replacement;
}

/** Whether `replaceMovedPaths` has something to replace: quicker than doing it. */
export function namesMovedPaths(text: string, moves: MovedPath[]): boolean {
	const replacement = getReplacement(moves);
	return replacement !== null && text.search(replacement.pattern) >= 0;
}

/** The moves whose old paths a text names, in one pass over it. */
export function listNamedMoves(text: string, moves: MovedPath[]): MovedPath[] {
	const replacement = getReplacement(moves);
	return replacement ? [...new Set(text.match(replacement.pattern))].map((found) => replacement.targets.get(found)!.move) : [];
}

/**
 * Lets a JSON text name moved assets by their new paths. A path must begin where a reference begins and end where it
 * ends, or go on with "/": "a.ts" is not meant by "data.ts", nor "sky.hdr" by "sky.hdr.env". All moves happen in one
 * pass, so that what one has written another doesn't change.
 */
export function replaceMovedPaths(text: string, moves: MovedPath[]): string {
	const replacement = getReplacement(moves);
	return replacement ? text.replace(replacement.pattern, (found) => replacement.targets.get(found)!.text) : text;
}
