import { parseJson } from "desktop-shell/json";
import { relative } from "desktop-shell/paths";
import { digestFile, digestRecord } from "../../../tools/digest.ts";
import { readNames, replaceNames } from "./names-in-files.ts";
import { type MovedPath, namesMovedPaths } from "./replace-paths.ts";

export interface RewriteRequest {
	projectFolder: string;
	moves: MovedPath[];
	/** Absolute. */
	paths: string[];
	/** Only answers which files would change. */
	isTrial?: boolean;
}

/** A file that names what has moved by new paths, with digests of what it said before and says now. */
export interface RewrittenFile {
	path: string;
	before: number;
	after: number;
	/** How it lies on the disk now. */
	info?: { size: number; modified: number };
	/** The same of the record in a material's file. */
	material?: { uniqueId: number; before: number; after: number };
}

export interface RewriteReply {
	rewritten: RewrittenFile[];
	failures: { path: string; message: string }[];
}

interface ChangedText {
	before: string;
	after: string;
	info?: { size: number; modified: number };
}

/** How to reach the files. */
export interface RewriteFiles {
	readText(path: string): Promise<string>;
	/** Never writes over what others have written meanwhile. */
	changeText(path: string, change: (text: string) => string): Promise<ChangedText | null>;
}

interface MaterialRecord {
	uniqueId: number;
}

const encoder = new TextEncoder();

function describe(path: string, { before, after, info }: ChangedText): RewrittenFile {
	const digest = (text: string) => digestFile(path, encoder.encode(text));
	const described: RewrittenFile = { path, before: digest(before), after: digest(after), ...(info && { info }) };
	if (path.endsWith(".material")) {
		try {
			const [previous, present] = [before, after].map((text) => parseJson(text) as MaterialRecord);
			described.material = { uniqueId: present!.uniqueId, before: digestRecord(previous!), after: digestRecord(present!) };
		} catch {
			// Damaged ones are no materials.
		}
	}
	return described;
}

/** Lets files name moved assets by their new paths, each file as a whole or not at all. */
export async function rewriteFiles({ projectFolder, moves, paths, isTrial }: RewriteRequest, files: RewriteFiles): Promise<RewriteReply> {
	const reply: RewriteReply = { rewritten: [], failures: [] };
	const change = (path: string, text: string) => replaceNames(relative(projectFolder, path), text, moves);
	const tryOut = async (path: string): Promise<ChangedText | null> => {
		const before = await files.readText(path);
		const isChanging = namesMovedPaths(readNames(relative(projectFolder, path), before), moves);
		// Only what a material will say must be known beforehand.
		return isChanging ? { before, after: path.endsWith(".material") ? change(path, before) : "" } : null;
	};
	const rewrite = async (path: string) => {
		try {
			const changed = await (isTrial ? tryOut(path) : files.changeText(path, (text) => change(path, text)));
			if (changed) {
				reply.rewritten.push(describe(path, changed));
			}
		} catch (error) {
			// One that is gone names nothing any more.
			if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
				reply.failures.push({ path, message: (error as Error).message });
			}
		}
	};
	await Promise.all(paths.map(rewrite));
	return reply;
}
