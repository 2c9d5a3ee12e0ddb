import { files, paths } from "desktop-shell/page";
import { getDraftPath } from "../drafts.ts";
import { listMaterialNumbers } from "../material-files.ts";
import { renumberScene } from "../renumber-scene.ts";
import { lockFileName, withSceneLock } from "../scene-lock.ts";
import { readSceneView, writeSceneView } from "../scene-view.ts";
import { findMovedPaths } from "./asset-moves.ts";
import { replacePathsInFiles } from "./rewrite/path-replacers.ts";
import type { MovedPath } from "./rewrite/replace-paths.ts";

/** Makes the files of a copied scene folder refer to the geometry in the copy. */
async function rewriteSceneFolder(projectFolder: string, scenePath: string, oldNames: string[], newName: string): Promise<void> {
	const names = await files.glob("*/*.json", { cwd: scenePath, absolute: true, nodir: true });
	const moves = oldNames.map((name): MovedPath => [name, newName]);
	const { failures } = await replacePathsInFiles({ projectFolder, moves, paths: names });
	if (failures.length > 0) {
		throw new Error(
			`${failures.length} files of "${paths.basename(scenePath)}" could not be updated: ${failures[0]!.path}: ${failures[0]!.message}`,
		);
	}
}

/** Copies a scene, with materials of its own where these have no file. The original can't be saved during that time. */
export async function copyScene(projectFolder: string, from: string, to: string): Promise<void> {
	// The copy is only renamed when it is complete, since an incomplete scene would look like any other.
	const draft = getDraftPath(to);
	try {
		await withSceneLock(from, () => files.copy(from, draft));
		await files.remove(paths.join(draft, lockFileName)).catch(() => {}); // where nobody may write there was none
		const name = paths.relative(projectFolder, from);
		// If the scene was just renamed, its files may still contain its previous path.
		const earlier = (await findMovedPaths(projectFolder)).filter(([, newPath]) => newPath === name);
		await rewriteSceneFolder(projectFolder, draft, [name, ...earlier.map(([oldPath]) => oldPath)], paths.relative(projectFolder, to));
		await renumberScene(draft, new Map(), await listMaterialNumbers(projectFolder));
		await writeSceneView(projectFolder, to, await readSceneView(projectFolder, from));
		await files.rename(draft, to);
	} catch (error) {
		await files.removeTree(draft, projectFolder).catch(() => {}); // the next opening does it
		throw error;
	}
}
