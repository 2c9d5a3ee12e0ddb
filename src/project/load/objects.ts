import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { readAnimationGroup } from "../../kinds/animation-group.ts";
import { kinds } from "../../kinds/index.ts";
import { isMissing, reasonOf } from "../../tools/reason.ts";
import { findStoredMaterials } from "../material-files.ts";
import { findMovedPaths } from "../moves/asset-moves.ts";
import { recoverInterruptedTransaction } from "../recover-transaction.ts";
import { getSceneSubfolders, listSceneFiles } from "../scene-folder.ts";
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
	const moves = await findMovedPaths(reader.projectPath);
	const [present, materials] = await Promise.all([listSceneFiles(reader.scenePath), findStoredMaterials(reader.projectPath, moves)]);
	// Receiving thousands of file names has blocked the main thread.
	await reader.yielder.yieldNow();
	reader.files.seen = present;
	reader.materials = materials;
	reader.moves = moves;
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
	for (const { file } of kinds) {
		await file?.load(listings.get(file.folders[0]) ?? [], reader);
	}
	reader.make(() => {
		for (const skeleton of reader.lists.skeletons) {
			skeleton._linkLateJoints();
		}
	});

	nameTextures(reader.lists);
	const { animationGroups, ...others } = settings;
	const unreadGroups = loadLegacyAnimationGroups(animationGroups, reader, reportSettings);
	resolveParents(editor, reader);
	return unreadGroups.length > 0 ? { ...others, animationGroups: unreadGroups } : others;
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
	return (Array.isArray(records) ? records : []).filter((record) => {
		try {
			const group = reader.make(() => readAnimationGroup(record, reader.scene));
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
