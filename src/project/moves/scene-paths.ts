import { files, paths } from "desktop-shell/page";
import { replacePathsInFiles } from "../../tools/assets/files-replace.ts";
import { markName, takeTurn } from "../scene-turn.ts";
import { readSceneView, writeSceneView } from "../scene-view.ts";

/** Lets the files of a scene folder that was copied or moved name its own geometry, wherever they name the former folder. */
export async function rewriteSceneFolder(scenePath: string, oldRelativePath: string, newRelativePath: string): Promise<void> {
	const allFiles = await files.glob("*/*.json", { cwd: scenePath, absolute: true, nodir: true });
	const failures = await replacePathsInFiles({ entries: [[oldRelativePath, { newRelativePath }]], allFiles });
	if (failures.length > 0) {
		throw new Error(
			`${failures.length} files of "${paths.basename(scenePath)}" could not be updated: ${failures[0]!.path}: ${failures[0]!.message}`,
		);
	}
}

/** Makes a scene of its own out of another one, while nobody saves that. */
export async function copyScene(projectFolder: string, from: string, to: string): Promise<void> {
	// It gets its name when it is complete: nobody would see that half of a scene is missing.
	const draft = paths.join(paths.dirname(to), `.${paths.basename(to)}`);
	const removeDraft = () => files.removeTree(draft, projectFolder).catch(() => {}); // there is none
	await removeDraft();
	try {
		await takeTurn(from, () => files.copy(from, draft));
		await files.remove(paths.join(draft, markName)).catch(() => {}); // where nobody may write there was none
		await rewriteSceneFolder(draft, paths.relative(projectFolder, from), paths.relative(projectFolder, to));
		await writeSceneView(projectFolder, to, await readSceneView(projectFolder, from));
		await files.rename(draft, to);
	} catch (error) {
		await removeDraft();
		throw error;
	}
}
