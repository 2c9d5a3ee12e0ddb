import { relative } from "desktop-shell/paths";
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

export interface RewriteReply {
	/** With the present state of each file, unless it was a trial. */
	rewritten: { path: string; info?: FileState }[];
	failures: { path: string; message: string }[];
}

interface FileState {
	size: number;
	modified: number;
}

/** How to reach the files. */
export interface RewriteFiles {
	readText(path: string): Promise<string>;
	/** Never writes over what others have written meanwhile. */
	changeText(path: string, change: (text: string) => string): Promise<{ info: FileState } | null>;
}

/** Lets files name moved assets by their new paths, each file as a whole or not at all. */
export async function rewriteFiles({ projectFolder, moves, paths, isTrial }: RewriteRequest, files: RewriteFiles): Promise<RewriteReply> {
	const reply: RewriteReply = { rewritten: [], failures: [] };
	const rewrite = async (path: string) => {
		const name = relative(projectFolder, path);
		try {
			if (!isTrial) {
				const changed = await files.changeText(path, (text) => replaceNames(name, text, moves));
				reply.rewritten.push(...(changed ? [{ path, info: changed.info }] : []));
			} else if (namesMovedPaths(readNames(name, await files.readText(path)), moves)) {
				reply.rewritten.push({ path });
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
