import { paths } from "desktop-shell/page";
import type { Material, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isSame, merge, nameValues } from "../kinds/files/merge/merge.ts";
import { restoreMissingReferences } from "../kinds/files/missing-references.ts";
import { toTextAsRead, writeEndless } from "../kinds/files/unread-values.ts";
import { UnreadMaterial } from "../kinds/mesh/unread-material.ts";
import { withLineEndsOf } from "../tools/line-ends.ts";
import { reasonOf } from "../tools/reason.ts";
import { readWithoutPreview } from "../tools/scene/animation-preview.ts";
import { listOwnMaterials } from "../tools/scene/contents.ts";
import { listSceneFolders } from "./find-scenes.ts";
import { findKeptLooks, noteKeptLooks } from "./kept-looks.ts";
import type { MovedPath } from "./moves/rewrite/replace-paths.ts";
import { listFormerNumbers, readAnew, readNumberedFiles, whileNumberedFilesRest } from "./numbered-files.ts";
import { replaceFile, replaceOthers } from "./replace-others.ts";
import { describeNews, type FileNews, reportNews } from "./report-external-changes.ts";
import { getSceneFiles } from "./scene-files.ts";

// A material can have a file of its own, which several scenes share. Loading a scene reads these files, and saving it updates them.
// This module knows what each material looked like when it was read, and writes the files.

const extension = ".material";

/** Combines the look of another record with the material's own ids. The meshes that water mirrors also differ from scene to scene. */
export function withOwnNames({ mirroredMeshes: _, ...look }: PlainRecord, { id, uniqueId, mirroredMeshes }: PlainRecord): PlainRecord {
	return { ...look, id, uniqueId, ...(mirroredMeshes && { mirroredMeshes }) };
}

/** What the files of materials hold, by `uniqueId`. */
export type StoredMaterials = Pick<ReadonlyMap<number, PlainRecord>, "get" | "has">;

/** The materials in the project's files. Damaged files are skipped; the next save reports them. */
export async function findStoredMaterials(
	projectPath: string,
	moves: MovedPath[],
	onRead = (_text: string, _moves: MovedPath[]) => {},
): Promise<StoredMaterials> {
	const present = await readNumberedFiles(projectPath, extension, moves);
	for (const [file] of moves.length > 0 ? present.values() : []) {
		onRead(file!.text, moves); // each number has one
	}
	const get = (uniqueId: number) => {
		const record = present.get(uniqueId)?.[0]?.record;
		// Without a type, the file only contains an id, and the scene has the material itself.
		return record?.customType ? record : undefined;
	};
	return { get, has: (uniqueId) => get(uniqueId) !== undefined };
}

/** Of those that have a file. */
export const listMaterialNumbers = async (projectPath: string): Promise<ReadonlySet<unknown>> =>
	new Set((await readNumberedFiles(projectPath, extension, [])).keys());

/** The absolute path of the file that holds the material with this number. */
export const findMaterialFile = async (projectPath: string, uniqueId: number): Promise<string | undefined> =>
	(await readNumberedFiles(projectPath, extension, [])).get(uniqueId)?.[0]?.path;

/** Includes values of its file that this version doesn't know. */
export function toMaterialText(material: Material): string {
	const record = material.serialize();
	restoreMissingReferences(material, record);
	return writeEndless(JSON.stringify(record, null, "\t"));
}

export const listMaterials = (scene: Scene): Material[] =>
	listOwnMaterials(scene).filter((material) => !(material instanceof UnreadMaterial));

/** Remembers the materials' present state, so that saves can tell which ones were edited. */
export function rememberMaterials(scene: Scene, stored: StoredMaterials): void {
	for (const material of listMaterials(scene)) {
		const record = stored.get(material.uniqueId);
		if (record) {
			rememberMaterial(material, record);
		}
	}
}

/** Whether a material's file is as this window has last read or written it. The material itself may have been edited since. */
export const isKnownMaterial = (scene: Scene, record: PlainRecord): boolean =>
	isSame(getSceneFiles(scene).materials.get(record.uniqueId)?.stored, record);

/** Whether it looks different since its file was last read or written. */
export const isEditedMaterial = (material: Material): boolean =>
	!isSame(getSceneFiles(material.getScene()).materials.get(material.uniqueId)?.ours, describeMaterial(material));

/** What the material's file should contain. */
export const describeMaterial = (material: Material): PlainRecord => JSON.parse(readWithoutPreview(() => toMaterialText(material)));

/** Remembers that the material and its file have the same content. */
export function rememberMaterial(material: Material, stored: PlainRecord): void {
	getSceneFiles(material.getScene()).materials.set(material.uniqueId, { ours: describeMaterial(material), stored });
}

/** Writes the files of the scene's materials again as this window has last read or written them, if `isTakenBack` says so. */
export async function rewriteMaterialFiles(scene: Scene, projectPath: string, isTakenBack: (name: string) => boolean): Promise<void> {
	const { materials } = getSceneFiles(scene);
	const present = await readNumberedFiles(projectPath, extension, []);
	for (const [uniqueId, { stored }] of materials) {
		const [file] = present.get(uniqueId) ?? [];
		if (file && isTakenBack(paths.relative(projectPath, file.path)) && !isSame((await readAnew(file)).record, stored)) {
			await replaceFile(file.path, toTextAsRead(stored, "\t"));
		}
	}
}

/** Materials whose files have come back meanwhile keep the look that they got without them. Call it before the scene is written. */
export async function keepLooks(editor: EditorWindow, scene: Scene, projectPath: string, scenePath: string): Promise<void> {
	const numbers = await findKeptLooks(editor, projectPath, scenePath, () => findStoredMaterials(projectPath, []));
	for (const material of numbers.size > 0 ? listMaterials(scene) : []) {
		material.uniqueId = numbers.get(material.uniqueId) ?? material.uniqueId;
	}
}

/** Writes edited materials of the scene to their files. False if one could not be written. If `check` fails, none was. */
export const refreshMaterialFiles = (editor: EditorWindow, scene: Scene, projectPath: string, check = async () => {}): Promise<boolean> =>
	whileNumberedFilesRest(projectPath, () => writeEditedMaterials(editor, scene, projectPath, check));

async function writeEditedMaterials(editor: EditorWindow, scene: Scene, projectPath: string, check: () => Promise<void>): Promise<boolean> {
	const { console } = editor.layout;
	const { materials: known, assetCopies, newLooks } = getSceneFiles(scene);
	const materials = new Map(listMaterials(scene).map((material) => [material.uniqueId, material]));
	let isComplete = true;
	let checked: Promise<void> | undefined;
	const contested: FileNews[] = [];
	// This doesn't count as a failure of the save: the scene's files contain its materials as well.
	const tellUnread = (path: string, error: unknown) =>
		console.error(`"${path}" can't be read as a material, and stays as it is: ${reasonOf(error)}`);
	const present = await readNumberedFiles(projectPath, extension, [], tellUnread);
	for (const [uniqueId, material] of materials) {
		const [file] = present.get(uniqueId) ?? [];
		const ours = file && describeMaterial(material);
		// Others may have made the file while this scene was open.
		const before = known.get(uniqueId)?.ours ?? assetCopies.get(uniqueId)?.ours;
		if (!ours || isSame(before, ours)) {
			continue; // it wasn't edited here
		}
		checked ??= check();
		await checked;
		const { path } = file;
		const name = paths.relative(projectPath, path);
		try {
			const { text, record } = await readAnew(file);
			const { value, conflicts } = merge({ before, theirs: record, ours });
			const stored = value as PlainRecord; // merging records gives a record
			const content = toTextAsRead(stored, "\t");
			if (conflicts.length > 0 && record.customType && !isKnownMaterial(scene, record)) {
				await replaceOthers(path, content);
				contested.push({ kind: "replaced", name, contested: nameValues(conflicts) });
			} else if (withLineEndsOf(text, content) !== text) {
				await replaceFile(path, content);
				newLooks.set(name, newLooks.get(name) ?? false);
			}
			known.set(uniqueId, { ours, stored });
		} catch (error) {
			isComplete = false;
			console.error(`Failed to update material file "${path}": ${reasonOf(error)}`);
		}
	}
	reportNews(console, await describeNews(projectPath, contested));
	const { loadedScenePath } = editor.layout.preview;
	const lost = (await listFormerNumbers(projectPath, extension)).filter((number) => !present.has(number));
	const edited = lost.filter((number) => {
		const material = materials.get(number);
		return material && !isSame((known.get(number) ?? assetCopies.get(number))?.ours, describeMaterial(material));
	});
	loadedScenePath && (await noteKeptLooks(projectPath, loadedScenePath, edited, present));
	return isComplete;
}

/** What other scenes show since this one was saved. Each file is named once for each opening, while undo still helps. */
export async function describeNewLooks(scene: Scene, projectPath: string): Promise<string | undefined> {
	const { newLooks } = getSceneFiles(scene);
	const names = [...newLooks].flatMap(([name, isTold]) => (isTold ? [] : `"${paths.basename(name)}"`));
	if (names.length === 0 || (await listSceneFolders(projectPath)).length < 2) {
		return undefined;
	}
	for (const name of newLooks.keys()) {
		newLooks.set(name, true);
	}
	const [have, wear] = names.length === 1 ? ["has its new look", "it"] : ["have their new look", "them"];
	return `${names.join(", ")} ${have} in all scenes that wear ${wear}.`;
}
