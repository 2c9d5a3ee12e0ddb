import type { EditorWindow } from "../editor/editor-window.ts";
import { digestFile } from "../tools/digest.ts";
import { readFiles } from "./load/read-files.ts";
import { compareFacts, noticeOutsideChanges } from "./outside-changes.ts";
import { getSceneFiles } from "./scene-files.ts";
import { listSceneFiles } from "./scene-folder.ts";
import { takeTurn } from "./scene-turn.ts";

/**
 * Runs work that rewrites files of the project outside a save. What it changes in the folder of the open scene counts as this
 * window's own: the next save would take it for somebody else's.
 */
export async function rewriteAsOwn<T>({ layout: { preview } }: EditorWindow, work: () => Promise<T>): Promise<T> {
	const { scene, loadedScenePath } = preview;
	if (!scene || !loadedScenePath) {
		return work();
	}
	return takeTurn(loadedScenePath, async () => {
		const known = getSceneFiles(scene);
		const { present: before } = await noticeOutsideChanges(loadedScenePath, known);
		const result = await work();
		const after = await listSceneFiles(loadedScenePath);
		const rewritten = compareFacts(before, after).rewritten.filter((name) => known.digests.has(name) && !known.theirs.has(name));
		for await (const { name, content } of readFiles(loadedScenePath, rewritten)) {
			if (!(content instanceof Error)) {
				known.digests.set(name, digestFile(name, content));
			}
		}
		known.seen = after;
		return result;
	});
}
