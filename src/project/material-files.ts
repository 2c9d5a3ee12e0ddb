import { parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { Material, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { merge, nameValues } from "../kinds/files/merge/merge.ts";
import { restoreMissingReferences } from "../kinds/files/missing-references.ts";
import { isRecord, toTextAsRead, writeEndless } from "../kinds/files/unread-values.ts";
import { UnreadMaterial } from "../kinds/mesh/unread-material.ts";
import { digestRecord } from "../tools/digest.ts";
import { withLineEndsOf } from "../tools/line-ends.ts";
import { reasonOf } from "../tools/reason.ts";
import { readWithoutPreview } from "../tools/scene/animation-preview.ts";
import { listOwnMaterials } from "../tools/scene/contents.ts";
import { toast } from "../ui/toaster.tsx";
import { decodeText, readFiles } from "./load/read-files.ts";
import { replaceOthers } from "./replace-others.ts";
import { enumerate } from "./save/report-external-changes.ts";
import { getSceneFiles } from "./scene-files.ts";

// A material can have a file of its own, which several scenes share. Loading a scene reads these files, and saving it updates them.

/** Folders without materials of the user: installed packages, build output and scenes. */
const ignored = ["**/node_modules/**", "dist/**", "out/**", "build/**", "public/scene/**", "**/*.scene/**"];

interface MaterialFile {
	path: string;
	text: string;
	record: PlainRecord;
}

/** The user's files with an extension, by their paths in the project. */
export const listOwnFiles = (projectPath: string, ending: string): Promise<string[]> =>
	files.glob(`**/*${ending}`, { cwd: projectPath, ignore: ignored, nodir: true });

/** As names in the project, those among its assets first. */
export async function listMaterialFiles(projectPath: string): Promise<string[]> {
	const found = await listOwnFiles(projectPath, ".material");
	const isAsset = (name: string) => name.startsWith("assets/");
	return [...found.filter(isAsset), ...found.filter((name) => !isAsset(name))];
}

/** Combines the look of another record with the material's own ids. The meshes that water mirrors also differ from scene to scene. */
export function withOwnNames({ mirroredMeshes: _, ...look }: PlainRecord, { id, uniqueId, mirroredMeshes }: PlainRecord): PlainRecord {
	return { ...look, id, uniqueId, ...(mirroredMeshes && { mirroredMeshes }) };
}

/** If several files share an id, the first one counts. */
async function* readMaterialFiles(
	projectPath: string,
	fail: (path: string, error: unknown) => void,
	tellTwin = (_ignored: string, _used: string) => {},
): AsyncGenerator<MaterialFile> {
	const names = new Map<number, string>();
	for await (const { name, content } of readFiles(projectPath, await listMaterialFiles(projectPath))) {
		const path = paths.join(projectPath, name);
		try {
			const text = decodeText(content);
			const record = parseJson(text);
			if (!isRecord(record) || typeof record.uniqueId !== "number" || record.uniqueId === 0) {
				continue;
			}
			const twin = names.get(record.uniqueId);
			if (twin) {
				tellTwin(name, twin);
				continue;
			}
			names.set(record.uniqueId, name);
			yield { path, text, record };
		} catch (error) {
			fail(path, error);
		}
	}
}

/** The materials in the project's files, by their `uniqueId`. Damaged files are skipped; the next save reports them. */
export async function findStoredMaterials(projectPath: string, warn: (message: string) => void): Promise<ReadonlyMap<number, PlainRecord>> {
	const found = new Map<number, PlainRecord>();
	const tellTwin = (ignored: string, used: string) =>
		warn(`"${used}" and "${ignored}" hold the same material, as copies do. The scene uses the first; give the second another "uniqueId".`);
	for await (const { record } of readMaterialFiles(projectPath, () => {}, tellTwin)) {
		// Without a type, the file only contains an id, and the scene has the material itself.
		if (record.customType) {
			found.set(record.uniqueId, record);
		}
	}
	return found;
}

/** The absolute path of the file that holds the material with this number. */
export async function findMaterialFile(projectPath: string, uniqueId: number): Promise<string | null> {
	for await (const { path, record } of readMaterialFiles(projectPath, () => {})) {
		if (record.uniqueId === uniqueId) {
			return path;
		}
	}
	return null;
}

/** Includes values of its file that this version doesn't know. */
export function toMaterialText(material: Material, indent: string | number = "\t"): string {
	const record = material.serialize();
	restoreMissingReferences(material, record);
	return writeEndless(JSON.stringify(record, null, indent));
}

const listMaterials = (scene: Scene): Material[] => listOwnMaterials(scene).filter((material) => !(material instanceof UnreadMaterial));

/** Remembers the materials' present state, so that saves can tell which ones were edited. */
export function rememberMaterials(scene: Scene, stored: ReadonlyMap<number, PlainRecord>): void {
	for (const material of listMaterials(scene)) {
		const record = stored.get(material.uniqueId);
		if (record) {
			rememberMaterial(material, record);
		}
	}
}

/** Whether a material's file is as this window has last read or written it. The material itself may have been edited since. */
export const isKnownMaterial = (scene: Scene, record: PlainRecord): boolean =>
	getSceneFiles(scene).materialContents.get(record.uniqueId) === digestRecord(record);

/** Whether a material is as it was when its file was last read or written here. */
export const isUntouched = (material: Material): boolean =>
	getSceneFiles(material.getScene()).materials.get(material.uniqueId) === readWithoutPreview(() => toMaterialText(material));

/**
 * For changes that aren't edits, such as new paths of moved files. Materials that weren't edited before still count as unedited
 * afterwards; otherwise a save could overwrite the work of others. `isConcerned` tells which ones can change.
 */
export function changeUnnoticed(scene: Scene, isConcerned: (material: Material) => boolean, change: () => void): void {
	const { materials: known } = getSceneFiles(scene);
	const untouched = listMaterials(scene).filter(
		(material) => known.has(material.uniqueId) && isConcerned(material) && known.get(material.uniqueId) === toMaterialText(material),
	);
	change();
	for (const material of untouched) {
		known.set(material.uniqueId, toMaterialText(material));
	}
}

/** Remembers that the material and its file are the same. */
export function rememberMaterial(material: Material, record: PlainRecord): void {
	const known = getSceneFiles(material.getScene());
	known.materials.set(material.uniqueId, toMaterialText(material));
	known.materialContents.set(material.uniqueId, digestRecord(record));
}

/** Writes edited materials of the scene to their files. False if one could not be written. */
export async function refreshMaterialFiles(editor: EditorWindow, scene: Scene, projectPath: string): Promise<boolean> {
	const { console } = editor.layout;
	const known = getSceneFiles(scene);
	const materials = new Map(listMaterials(scene).map((material) => [material.uniqueId, material]));
	let isComplete = true;
	const contested: { words: string }[] = [];
	// This doesn't count as a failure of the save: the scene's files contain its materials as well.
	const tellUnread = (path: string, error: unknown) =>
		console.error(`"${path}" can't be read as a material, and stays as it is: ${reasonOf(error)}`);
	for await (const { path, text, record } of readMaterialFiles(projectPath, tellUnread)) {
		const { uniqueId } = record;
		const material = materials.get(uniqueId);
		const own = material && toMaterialText(material);
		const before = known.materials.get(uniqueId);
		if (!own || own === before) {
			continue; // it wasn't edited here
		}
		try {
			const { value, conflicts } = merge({ before: before && JSON.parse(before), theirs: record, ours: JSON.parse(own) });
			const merged = value as PlainRecord; // merging records gives a record
			const content = toTextAsRead(merged, "\t");
			if (conflicts.length > 0 && record.customType && !isKnownMaterial(scene, record)) {
				await replaceOthers(path, content);
				contested.push({ words: `${paths.relative(projectPath, path)} (${nameValues(conflicts)})` });
			} else if (withLineEndsOf(text, content) !== text) {
				await files.write(path, content);
			}
			known.materials.set(uniqueId, own);
			known.materialContents.set(uniqueId, digestRecord(merged));
		} catch (error) {
			isComplete = false;
			console.error(`Failed to update material file "${path}": ${reasonOf(error)}`);
		}
	}
	if (contested.length > 0) {
		const list = enumerate(contested);
		console.warn(`Changed here and by another program. These versions were saved, the other ones are in the trash: ${list}`);
		toast.warning("Others have changed materials that were changed here. See the console.", { description: list });
	}
	return isComplete;
}
