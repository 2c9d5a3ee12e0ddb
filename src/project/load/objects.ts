import { files, paths } from "desktop-shell/page";
import { AnimationTargets, type PlainRecord } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { readAnimationGroup } from "../../kinds/animation-group.ts";
import { kinds } from "../../kinds/index.ts";
import { isMissing, reasonOf } from "../../tools/reason.ts";
import { restoreObjects } from "../git/restore-shared.ts";
import { findKeptLooks } from "../kept-looks.ts";
import { findStoredMaterials } from "../material-files.ts";
import { findAllMovedPaths, recallMoves } from "../moves/asset-moves.ts";
import { recoverInterruptedTransaction } from "../recover-transaction.ts";
import { describeNews, type FileNews, reportNews } from "../report-external-changes.ts";
import { getSceneSubfolders, listSceneFiles } from "../scene-folder.ts";
import { adoptCopies } from "./adopt-copies.ts";
import { createNewSceneDefaultNodes, identifyDefaultNodes } from "./default-nodes.ts";
import { nameTextures, resolveParents } from "./finish.ts";
import type { SceneReader } from "./scene-reader.ts";

/** The files of each subfolder, in their order. */
function sortByFolder(names: Iterable<string>): ReadonlyMap<string, string[]> {
	const listings = new Map(getSceneSubfolders().map((folder) => [folder, [] as string[]]));
	for (const name of names) {
		const [folder, entry, ...deeper] = name.split("/");
		if (entry === undefined && listings.has(folder!)) {
			// An error must never count as an empty folder: the next save would remove the files.
			throw new Error(`ENOTDIR: "${folder}" is a file where a folder should be.`);
		}
		if (entry !== undefined && deeper.length === 0) {
			listings.get(folder!)?.push(entry);
		}
	}
	return listings;
}

/** Makes the objects of a scene folder, and returns its settings. */
export async function readObjects(
	editor: EditorWindow,
	reader: SceneReader,
	applySettings?: (settings: PlainRecord, report: (error: unknown) => void) => void,
): Promise<PlainRecord> {
	const warning = await recoverInterruptedTransaction(reader.scenePath, () => reader.progress.setName("Finishing an interrupted save"));
	if (warning) {
		editor.layout.console.warn(warning);
	}
	if (!reader.reads) {
		await adoptCopies(reader.projectPath, reader.scenePath).catch(() => {}); // nobody can write the project
	}
	const moves = await findAllMovedPaths(reader.projectPath);
	const readMaterials = () => findStoredMaterials(reader.projectPath, moves, reader.noteNamed);
	const [present, materials] = await Promise.all([
		listSceneFiles(reader.scenePath),
		reader.reads?.readMaterials(readMaterials) ?? readMaterials(),
	]);
	// Receiving thousands of file names has blocked the main thread.
	await reader.yielder.yieldNow();
	reader.files.seen = present;
	reader.materials = materials;
	reader.moves = moves;
	reader.numbers = await findKeptLooks(editor, reader.projectPath, reader.scenePath, () => materials);
	const listings = sortByFolder(reader.files.seen.keys());
	const objectFiles = [...listings.values()].flat().filter((entry) => entry.endsWith(".json"));
	reader.progressStep = 100 / Math.max(1, objectFiles.length);

	const settings = await readSettings(reader, applySettings !== undefined);
	// The viewport may show another scene by now, and must keep its camera.
	await reader.yielder.yieldIfDue();
	const reportSettings = (error: unknown) => reader.fail("configuration", "config.json", error);
	applySettings?.(settings, reportSettings);
	if (settings.newScene) {
		const nodes = reader.make(() => createNewSceneDefaultNodes(editor));
		identifyDefaultNodes(nodes, paths.relative(reader.projectPath, reader.scenePath));
		reader.created.push(...nodes);
	}
	await readKinds(reader, listings);
	await findParents(editor, reader);
	reader.make(() => {
		for (const skeleton of reader.lists.skeletons) {
			skeleton._linkLateJoints();
		}
	});

	nameTextures(reader.lists);
	await recallMoves(reader.projectPath, reader.namedMoves).catch(() => {}); // nobody can write the project
	const { animationGroups, ...others } = settings;
	const unreadGroups = loadLegacyAnimationGroups(animationGroups, reader, reportSettings);
	return unreadGroups.length > 0 ? { ...others, animationGroups: unreadGroups } : others;
}

async function readKinds(reader: SceneReader, listings: ReturnType<typeof sortByFolder>): Promise<void> {
	for (const { file } of kinds) {
		// Other programs leave backups beside the files.
		const entries = listings.get(file?.folders[0] ?? "") ?? [];
		await file?.load(
			entries.filter((entry) => entry.endsWith(".json")),
			reader,
		);
	}
}

/** If somebody has removed a group into which somebody else has put something, it comes back, and all that it stands in. */
async function findParents(editor: EditorWindow, reader: SceneReader): Promise<void> {
	const { projectPath, scenePath, waitingParents } = reader;
	const scene = paths.relative(projectPath, scenePath);
	const kept: FileNews[] = [];
	resolveParents(editor, reader);
	while (waitingParents.size > 0) {
		const restored = await restoreObjects(projectPath, scene, new Set(waitingParents.values())).catch(() => []); // git can't tell
		if (restored.length === 0) {
			break;
		}
		reader.files.seen = await listSceneFiles(scenePath);
		await readKinds(reader, sortByFolder(restored.map((name) => paths.relative(scene, name))));
		kept.push(...restored.map((name) => ({ kind: "kept" as const, name })));
		resolveParents(editor, reader);
	}
	reportNews(editor.layout.console, await describeNews(projectPath, kept));
}

/** Fails for a folder without settings, which is no scene. If they are damaged, the objects are loaded with default settings. */
async function readSettings(reader: SceneReader, willBeSaved: boolean): Promise<PlainRecord> {
	const [content] = await files.readMany([paths.join(reader.scenePath, "config.json")]);
	if (isMissing(content)) {
		throw content;
	}
	try {
		return reader.parse("config.json", content!);
	} catch (error) {
		const reason = reasonOf(error).replace(/\.$/, "");
		const outlook = willBeSaved ? " The next save writes a new one and moves this version to the trash." : "";
		reader.fail("configuration", "config.json", `${reason}.${outlook}`);
		return {};
	}
}

/**
 * Older scenes store animation groups among the settings. The next save writes them to separate files. Returns groups that can't
 * be read, which stay in the settings.
 */
function loadLegacyAnimationGroups(records: unknown, reader: SceneReader, fail: (error: unknown) => void): unknown[] {
	const targets = new AnimationTargets(reader.scene);
	return (Array.isArray(records) ? records : []).filter((record) => {
		try {
			const group = reader.make(() => readAnimationGroup(record, reader.scene, targets));
			if (group) {
				reader.add(group);
			}
			return !group;
		} catch (error) {
			fail(error);
			return true;
		}
	});
}
