import type { FileInfo } from "desktop-shell/page";
import { digestFile } from "../tools/digest.ts";
import { readFiles } from "./load/read-files.ts";
import type { SceneFiles } from "./scene-files.ts";
import { isMergedDecalFile, isObjectFile, listSceneFiles, standingFiles } from "./scene-folder.ts";

/** Names of files in a scene folder that others have changed since this window last checked. */
export interface ExternalChanges {
	present: ReadonlyMap<string, FileInfo>;
	changed: string[];
	gone: string[];
	added: string[];
}

/** Whether others have made changes to the open scene that this window doesn't show. */
export async function isBehindFolder(scenePath: string, known: SceneFiles): Promise<boolean> {
	// Use a copy, since the next save must still notice and report these changes.
	const theirs = new Map(known.theirs);
	const { added } = await detectExternalChanges(scenePath, { ...known, theirs });
	return theirs.size + known.added.size > 0 || added.some(isObjectFile);
}

/** Compares the folder with its last known state, and remembers in `known.theirs` which files others have changed. */
export async function detectExternalChanges(
	scenePath: string,
	known: Pick<SceneFiles, "seen" | "theirs" | "digests" | "isOnlyRenamed">,
): Promise<ExternalChanges> {
	const present = await listSceneFiles(scenePath);
	const { seen } = known;
	known.seen = present;
	if (!seen) {
		return { present, changed: [], gone: [], added: [] };
	}
	const differing = compareFileInfo(seen, present);
	const isWatched = (name: string) => !standingFiles.has(name) && !isMergedDecalFile(name);
	const gone = differing.gone.filter(isWatched);
	// A file that was removed and restored isn't new.
	const isNew = (name: string) => !known.digests.has(name);
	const added = differing.added.filter(isNew);
	const rewritten = [...differing.rewritten, ...differing.added.filter((name) => !isNew(name))].filter(isWatched);
	const changed: string[] = [];
	for await (const { name, content } of readFiles(scenePath, rewritten)) {
		// A file that can't be read can't be one that this window has written.
		const digest = content instanceof Error ? Number.NaN : digestFile(name, content);
		for (const digests of [known.digests, known.theirs]) {
			const former = digests.get(name) ?? digest;
			if (former !== digest && !(content instanceof Error) && known.isOnlyRenamed(content, former)) {
				digests.set(name, digest);
			}
		}
		if (digest === known.digests.get(name)) {
			known.theirs.delete(name);
		} else if (digest !== known.theirs.get(name)) {
			known.theirs.set(name, digest);
			changed.push(name);
		}
	}
	for (const name of gone) {
		known.theirs.set(name, null);
	}
	return { present, changed, gone, added };
}

/** Writing a file changes its time, so equal times and sizes mean that it is unchanged. */
export function compareFileInfo(seen: ReadonlyMap<string, FileInfo>, present: ReadonlyMap<string, FileInfo>) {
	const rewritten: string[] = [];
	const added: string[] = [];
	for (const [name, { size, modified }] of present) {
		const previous = seen.get(name);
		if (!previous) {
			added.push(name);
		} else if (previous.size !== size || previous.modified !== modified) {
			rewritten.push(name);
		}
	}
	const gone = present.size - added.length < seen.size ? [...seen.keys()].filter((name) => !present.has(name)) : [];
	return { rewritten, gone, added };
}
