import { paths } from "desktop-shell/page";
import type { PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { toFileText } from "../../kinds/files/records.ts";
import { isRecord } from "../../kinds/files/unread-values.ts";
import { digestFile } from "../../tools/digest.ts";
import { showSaveQuestion } from "../../ui/dialog.tsx";
import { detectExternalChanges } from "../external-changes.ts";
import { diffFiles, runGit } from "../git/git.ts";
import { decodeText, parseRecord, readFiles } from "../load/read-files.ts";
import { rewriteMaterialFiles } from "../material-files.ts";
import { readTips } from "../moves/moves-in-git.ts";
import { getSceneFiles, type SceneFiles } from "../scene-files.ts";
import { serializeSceneSettings, settingsName } from "./settings.ts";

// "Discard all changes" in a git program takes back what was saved since the last commit, while the window still shows it. To a save, that
// looks like a colleague's work, which it would keep.

/** Remembers to which commit the files belong that were just read or written. */
export async function noteCommit(scene: Scene, projectFolder: string): Promise<void> {
	getSceneFiles(scene).commit = await readTips(projectFolder).catch(() => "");
}

/** Returns a function that tells whether a file of the project is as in the last commit, or missing as there. */
async function findCommitted(projectFolder: string): Promise<(name: string, isGone: boolean) => boolean> {
	const tracked = new Set((await runGit(projectFolder, ["ls-files", "-z"])).split("\0"));
	const differing = new Set((await diffFiles(projectFolder, ["HEAD", "--name-only", "--no-renames", "--relative", "-z"])).split("\0"));
	return (name, isGone) => !differing.has(name) && tracked.has(name) !== isGone;
}

interface Discarded {
	names: string[];
	isCommitted: (name: string, isGone: boolean) => boolean;
	present: NonNullable<SceneFiles["seen"]>;
}

/** The files of the scene that git has taken back. Null if there are none: other changes are by others. */
export async function findDiscarded(scene: Scene, projectFolder: string, scenePath: string): Promise<Discarded | null> {
	const known = getSceneFiles(scene);
	if (!known.commit) {
		return null;
	}
	const { changed, gone, present } = await detectExternalChanges(scenePath, { ...known, theirs: new Map(known.theirs) });
	if (changed.length + gone.length === 0 || known.commit !== (await readTips(projectFolder))) {
		return null;
	}
	const isCommitted = await findCommitted(projectFolder);
	const folder = paths.relative(projectFolder, scenePath);
	const names = [...changed, ...gone].filter((name) => isCommitted(`${folder}/${name}`, !present.has(name)));
	return names.length > 0 ? { names, isCommitted, present } : null;
}

/** Asks whether to save again what git has taken back. False if the user cancels. */
export async function settleDiscarded(editor: EditorWindow): Promise<boolean> {
	const { scene, loadedScenePath } = editor.layout.preview;
	const projectFolder = paths.dirname(editor.state.projectPath!); // only open projects are saved
	const find = (scene: Scene, scenePath: string) => findDiscarded(scene, projectFolder, scenePath).catch(() => null); // git can't tell
	const discarded = scene && loadedScenePath ? await find(scene, loadedScenePath) : null;
	if (!scene || !loadedScenePath || !discarded) {
		return true;
	}
	const isWanted = await showSaveQuestion(
		"Save it again?",
		"Git has taken back what you have saved since the last commit. This window still shows it. Save it again?",
		{ saveText: "Save Again", refuseText: "Keep Git's Version" },
	);
	if (isWanted) {
		await rewriteMaterialFiles(scene, projectFolder, (name) => discarded.isCommitted(name, false));
		await countAsEdited(editor, scene, loadedScenePath, discarded);
	}
	return isWanted !== null;
}

/** What this window shows differently counts as edited since these files were read. */
async function countAsEdited(editor: EditorWindow, scene: Scene, scenePath: string, { names, present }: Discarded): Promise<void> {
	const known = getSceneFiles(scene);
	const seen = new Map(known.seen);
	for (const name of names.filter((name) => !present.has(name))) {
		seen.delete(name);
		known.forget(name);
	}
	for await (const { name, content } of readFiles(
		scenePath,
		names.filter((name) => present.has(name)),
	)) {
		seen.set(name, present.get(name)!); // these are there
		known.theirs.delete(name);
		known.digests.set(name, content instanceof Error ? Number.NaN : digestFile(name, content));
		if (isDataFile(name)) {
			known.own.delete(name); // no record tells that it differs
		} else if (name === settingsName) {
			known.rememberText(name, toFileText(pickKnown(parseRecord(content) ?? {}, serializeSceneSettings(editor, scene))));
		} else {
			known.rememberText(name, decodeText(content));
		}
	}
	known.seen = seen;
}

/** Without what only the file has: it would count as removed here. */
const pickKnown = (stored: PlainRecord, shown: PlainRecord): PlainRecord =>
	Object.fromEntries(
		Object.entries(stored)
			.filter(([key]) => key in shown)
			.map(([key, value]) => [key, isRecord(value) && isRecord(shown[key]) ? pickKnown(value, shown[key]) : value]),
	);
