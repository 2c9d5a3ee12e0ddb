import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { showSaveQuestion } from "../../ui/dialog.tsx";
import { listSceneFolders } from "../find-scenes.ts";
import { mergeConflicts } from "../git/merge-conflicts.ts";
import { followInWindow } from "../moves/follow-in-window.ts";
import { followNamed } from "../moves/follow-others.ts";
import { listFormerPaths, recordMovesInGit } from "../moves/moves-in-git.ts";
import { getSceneFiles } from "../scene-files.ts";
import { hasScene, isLost, listObjects } from "../scene-folder.ts";
import { moveSceneView } from "../scene-view.ts";

// A pull can rename the open scene: its files disappear, and another folder has the same ones.

/** If the open scene seems to have been renamed, asks the user where to save it. False if they cancel. */
export async function settleRenamedScene(editor: EditorWindow): Promise<boolean> {
	const { scene, loadedScenePath } = editor.layout.preview;
	const { projectPath, lastOpenedScenePath } = editor.state;
	if (!scene || !projectPath || !loadedScenePath || loadedScenePath !== lastOpenedScenePath || (await hasScene(loadedScenePath))) {
		return true;
	}
	const projectFolder = paths.dirname(projectPath);
	await mergeConflicts(projectFolder, editor.layout.console);
	// It can also bring objects that git has left in the old folder.
	followNamed(scene, projectFolder, await recordMovesInGit(projectFolder));
	if (!(await isLost(loadedScenePath))) {
		return true;
	}
	const renamedPath = await findSceneWith(getSceneFiles(scene).own, projectFolder, loadedScenePath);
	if (!renamedPath) {
		return true;
	}
	const [oldName, name] = [loadedScenePath, renamedPath].map((path) => paths.relative(projectFolder, path)) as [string, string];
	// The other scene may also be a copy, so the user has to decide.
	const isFollowing = await showSaveQuestion(
		"Was the scene renamed?",
		`The files of "${oldName}" are gone, and "${name}" holds the same objects. Save there from now on, or create "${oldName}" again?`,
		{ saveText: `Continue in "${paths.basename(name)}"`, refuseText: "Create Again" },
	);
	if (isFollowing === null) {
		return false;
	}
	if (isFollowing) {
		await followInWindow(editor, { projectFolder, moves: [{ from: loadedScenePath, to: renamedPath }], named: [[oldName, name]] });
		await moveSceneView(projectFolder, loadedScenePath, renamedPath);
	} else {
		await files.createFolder(loadedScenePath);
	}
	return true;
}

/**
 * The scene that has got another name according to git, or the one with the most similar list of files; null if none shares at least half
 * of them.
 */
async function findSceneWith(names: ReadonlySet<string>, projectFolder: string, except: string): Promise<string | null> {
	const scenes = await listSceneFolders(projectFolder);
	const toName = (path: string) => paths.relative(projectFolder, path);
	const renamed = scenes.find((path) => listFormerPaths(toName(path)).includes(toName(except)));
	if (renamed) {
		return renamed;
	}
	let [best, maxShared] = [null as string | null, 0.5];
	for (const scenePath of scenes.filter((path) => path !== except)) {
		const present = await listObjects(scenePath);
		const common = present.filter((name) => names.has(name)).length;
		const share = common / (present.length + names.size - common);
		if (share > maxShared) {
			[best, maxShared] = [scenePath, share];
		}
	}
	return best;
}
