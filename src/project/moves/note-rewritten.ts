import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { getSceneFiles } from "../scene-files.ts";
import type { RewrittenFile } from "./rewrite/rewrite-files.ts";

/** Files that name moved assets by new paths now, as windows tell each other. */
export interface RewrittenFiles {
	/** The scene folder that they belong to. */
	scenePath: string | null;
	files: RewrittenFile[];
}

/** Whichever window has rewritten them: the next save must not take it for somebody else's work. */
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
