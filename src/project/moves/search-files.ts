import { type FileInfo, paths } from "desktop-shell/page";
import { namesOthers } from "../../assets/index.ts";
import { digestRecord } from "../../tools/digest.ts";
import { toState } from "../export/file-states.ts";
import type { RewriteReply, RewriteRequest } from "./rewrite/rewrite-files.ts";

/** What the last search has found out, so that the next one for the same moves only reads files that have changed. */
export interface LastSearch {
	/** A digest of them. */
	moves?: number;
	/** By path: the states of files without references to old paths. */
	files?: Record<string, string>;
}

/** Of these files, by their names in the project, finds those that refer to moved assets by old paths. */
export async function searchFiles(
	last: LastSearch,
	present: ReadonlyMap<string, FileInfo>,
	{ projectFolder, moves }: Pick<RewriteRequest, "projectFolder" | "moves">,
	run: (request: RewriteRequest) => Promise<RewriteReply>,
): Promise<RewriteReply> {
	const digest = digestRecord(moves);
	const known = (last.moves === digest && last.files) || {};
	Object.assign(last, { moves: digest, files: known });
	const listed = [...present].map(([name, info]) => [paths.join(projectFolder, name), toState(info)] as const);
	const changed = listed.filter(([path, state]) => known[path] !== state && namesOthers(paths.relative(projectFolder, path)));
	if (changed.length === 0) {
		return { rewritten: [], failures: [] };
	}
	const reply = await run({ projectFolder, moves, paths: changed.map(([path]) => path), isTrial: true });
	const left = new Set([...reply.rewritten, ...reply.failures].map(({ path }) => path));
	Object.assign(known, Object.fromEntries(changed.filter(([path]) => !left.has(path))));
	return reply;
}
