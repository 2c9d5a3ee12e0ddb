import { escapePattern } from "../../../tools/escape-pattern.ts";

/** A moved asset: its old path in the project, and where it is now. */
export type MovedPath = [oldPath: string, newPath: string];

/** The text as it is written between quotes in a JSON file. */
const escapeForJson = (text: string) => JSON.stringify(text).slice(1, -1);

interface Branch {
	isEnd?: true;
	next: Map<string, Branch>;
}

/** A pattern that matches the longest of these texts. It is built from a prefix tree, so that thousands of texts don't make it slower. */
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
		const branches = [...next].map(([letter, branch]) => escapePattern(letter) + write(branch));
		if (branches.length === 0) {
			return "";
		}
		return branches.length === 1 && !isEnd ? branches[0]! : `(?:${branches.join("|")})${isEnd ? "?" : ""}`;
	};
	return write(root);
}

interface Replacement {
	pattern: RegExp;
	/** Matched text → replacement. */
	targets: Map<string, { text: string; move: MovedPath }>;
}

/** The same list of moves is applied to thousands of files. */
const replacements = new WeakMap<MovedPath[], Replacement | null>();

/** Scripts are referred to by their paths below the source folder, and so are the folders with them. No other file is. */
const isScript = (path: string) => /^src\/.*\.tsx?$/.test(path);
const isSourceFolder = (path: string) => /^src\/(.*\/)?[^/.]+$/.test(path);

function prepare(moves: MovedPath[]): Replacement | null {
	const targets: Replacement["targets"] = new Map();
	const folders: string[] = [];
	for (const move of moves) {
		const [oldPath, newPath] = move;
		targets.set(escapeForJson(oldPath), { text: escapeForJson(newPath), move });
		const short = escapeForJson(oldPath.slice(4));
		if (newPath.startsWith("src/") && (isScript(oldPath) || isSourceFolder(oldPath))) {
			targets.set(short, { text: escapeForJson(newPath.slice(4)), move });
			isSourceFolder(oldPath) && folders.push(short);
		}
	}
	const whole = [...targets.keys()].filter((text) => !folders.includes(text));
	// A folder's name alone may be that of an object.
	const inFolder = folders.length > 0 ? `|(?:${toPattern(folders)})(?=/)` : "";
	const pattern = new RegExp(`(?<=["'\`(=,;|]|^)(?:(?:${toPattern(whole)})(?=["'\`)=,;|/?#\\\\]|$)${inFolder})`, "gm");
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

/** Whether `replaceMovedPaths` would change the text, which is faster to find out. */
export function namesMovedPaths(text: string, moves: MovedPath[]): boolean {
	const replacement = getReplacement(moves);
	return replacement !== null && text.search(replacement.pattern) >= 0;
}

/** The moves whose old paths occur in the text. */
export function listNamedMoves(text: string, moves: MovedPath[]): MovedPath[] {
	const replacement = getReplacement(moves);
	return replacement ? [...new Set(text.match(replacement.pattern))].map((found) => replacement.targets.get(found)!.move) : [];
}

/**
 * Replaces the paths of moved assets in a JSON text. Only whole references count, or their first folders: "data.ts" doesn't refer
 * to "a.ts", nor "sky.hdr.env" to "sky.hdr". All moves are applied in one pass, so that no move changes the result of another.
 */
export function replaceMovedPaths(text: string, moves: MovedPath[]): string {
	const replacement = getReplacement(moves);
	return replacement ? text.replace(replacement.pattern, (found) => replacement.targets.get(found)!.text) : text;
}
