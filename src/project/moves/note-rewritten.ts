import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getSceneFiles } from "../scene-files.ts";
import type { RewrittenFile } from "./rewrite/rewrite-files.ts";

/** The message by which windows tell each other in which files the paths of moved assets were replaced. */
export interface RewrittenFiles {
	/** The scene folder that they belong to. */
	scenePath: string | null;
	files: RewrittenFile[];
}

/** Called in every window, so that its next save doesn't take these changes for edits by others. */
export function noteRewritten({ state, layout: { preview } }: EditorWindow, { scenePath, files }: RewrittenFiles): void {
	if (!preview.scene) {
		return;
	}
	const known = getSceneFiles(preview.scene);
	const isShown = [state.lastOpenedScenePath, preview.loadedScenePath].includes(scenePath);
	for (const { path, before, after, material } of files) {
		if (isShown && scenePath) {
			const name = paths.relative(scenePath, path);
			for (const digests of [known.digests, known.theirs]) {
				if (digests.get(name) === before) {
					digests.set(name, after);
				}
			}
		}
		if (material && known.materialContents.get(material.uniqueId) === material.before) {
			known.materialContents.set(material.uniqueId, material.after);
		}
	}
}
