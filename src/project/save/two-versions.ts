import { chooseFirstVersion } from "desktop-shell/json";
import { paths } from "desktop-shell/page";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { showConfirm } from "../../ui/dialog.tsx";
import { compareFileInfo } from "../external-changes.ts";
import { findObstacle } from "../git/git.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { describeNews, enumerate } from "../report-external-changes.ts";
import { getSceneFiles } from "../scene-files.ts";
import { listSceneFiles } from "../scene-folder.ts";

/**
 * Where git can't be asked, nothing merges the files of the scene in which it has left two versions, and a save only keeps the first. False
 * if the user doesn't want that.
 */
export async function settleTwoVersions({ state, layout: { preview } }: EditorWindow): Promise<boolean> {
	const { scene, loadedScenePath } = preview;
	const wayOut = await findObstacle(paths.dirname(state.projectPath!)); // only open projects are saved
	if (!wayOut || !scene || !loadedScenePath) {
		return true;
	}
	const { seen, digests } = getSceneFiles(scene);
	const present = await listSceneFiles(loadedScenePath);
	const { rewritten } = compareFileInfo(seen ?? present, present);
	const asRead = [...digests].flatMap(([name, digest]) => (Number.isNaN(digest) && present.has(name) ? name : []));
	const unmerged: string[] = [];
	for await (const { name, content } of readFiles(
		loadedScenePath,
		[...new Set([...rewritten, ...asRead])].filter((name) => name.endsWith(".json")),
	)) {
		const text = content instanceof Error ? "" : decodeText(content);
		chooseFirstVersion(text) !== text && unmerged.push(name);
	}
	if (unmerged.length === 0) {
		return true;
	}
	const objects = await describeNews(
		loadedScenePath,
		unmerged.map((name) => ({ kind: "contested", name })),
	);
	return showConfirm(
		"Save only one version?",
		`Two people have changed the same, and git could not merge it: ${enumerate(objects)}. A save now keeps only the first version. ${wayOut}`,
		{ confirmText: "Save Anyway" },
	);
}
