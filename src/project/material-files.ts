import { chooseFirstVersion, parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { Material, PlainRecord, Scene } from "korvale";
import type { EditorWindow } from "../editor/editor-window.ts";
import { isSame, merge, nameValues } from "../kinds/files/merge/merge.ts";
import { restoreMissingReferences } from "../kinds/files/missing-references.ts";
import { isRecord, toTextAsRead, writeEndless } from "../kinds/files/unread-values.ts";
import { UnreadMaterial } from "../kinds/mesh/unread-material.ts";
import { withLineEndsOf } from "../tools/line-ends.ts";
import { withNewIds } from "../tools/new-ids.ts";
import { getProjectAssetsRootUrl } from "../tools/project-configuration.ts";
import { withProjectLock } from "../tools/project-lock.ts";
import { reasonOf } from "../tools/reason.ts";
import { readWithoutPreview } from "../tools/scene/animation-preview.ts";
import { listOwnMaterials } from "../tools/scene/contents.ts";
import { findFirstCommits } from "./git/first-commits.ts";
import { decodeText, readFiles } from "./load/read-files.ts";
import { findMovedPathsHere, nameByPresentPaths } from "./moves/asset-moves.ts";
import { type MovedPath, replaceMovedPaths } from "./moves/rewrite/replace-paths.ts";
import { readNote, writeNote } from "./notes.ts";
import { replaceFile, replaceOthers } from "./replace-others.ts";
import { describeNews, type FileNews, reportNews } from "./report-external-changes.ts";
import { getSceneFiles } from "./scene-files.ts";

// A material can have a file of its own, which several scenes share. Loading a scene reads these files, and saving it updates them.
// This module knows which file has which number, what each material looked like when it was read, and writes the files.

/** Folders without materials of the user: installed packages, build output and scenes. */
const ignored = ["**/node_modules/**", "dist/**", "out/**", "build/**", "public/scene/**", "**/*.scene/**"];

interface MaterialFile {
	path: string;
	text: string;
	/** With the present paths of moved assets. */
	record: PlainRecord;
}

/** The user's files with an extension, by their paths in the project. */
export const listOwnFiles = (projectPath: string, ending: string): Promise<string[]> =>
	files.glob(`**/*${ending}`, { cwd: projectPath, ignore: ignored, nodir: true });

/** As names in the project, those among its assets first. */
export async function listMaterialFiles(projectPath: string): Promise<string[]> {
	const names = await listOwnFiles(projectPath, ".material");
	const isAsset = (name: string) => name.startsWith("assets/");
	return [...names.filter(isAsset), ...names.filter((name) => !isAsset(name))];
}

/** Combines the look of another record with the material's own ids. The meshes that water mirrors also differ from scene to scene. */
export function withOwnNames({ mirroredMeshes: _, ...look }: PlainRecord, { id, uniqueId, mirroredMeshes }: PlainRecord): PlainRecord {
	return { ...look, id, uniqueId, ...(mirroredMeshes && { mirroredMeshes }) };
}

/** By number: the name of the file that had it when this copy of the project was last read. */
type Originals = Record<string, string>;

const originalsNote = "materials";

/**
 * Puts the original of each material first. Git knows when files were committed, and else the one that was there before its copies
 * counts. Dates come last: whatever writes a file anew makes it the youngest.
 */
async function sortByAge(projectPath: string, materials: MaterialFile[][], originals: Originals): Promise<void> {
	const copies = materials.flat();
	const nameOf = ({ path }: MaterialFile) => paths.relative(projectPath, path);
	const wasCopied = (file: MaterialFile) => Number(originals[file.record.uniqueId] !== nameOf(file));
	const commits = await findFirstCommits(projectPath, copies.map(nameOf));
	const dates = new Map(await Promise.all(copies.map(async (file) => [file, (await files.stat(file.path))?.created ?? 0] as const)));
	const commitOf = (file: MaterialFile) => commits.get(nameOf(file))!; // each was asked for
	const compareTwins = (a: MaterialFile, b: MaterialFile) =>
		Number.isFinite(commitOf(a)) ? a.path.length - b.path.length : dates.get(a)! - dates.get(b)!;
	for (const own of materials) {
		own.sort((a, b) => commitOf(a) - commitOf(b) || wasCopied(a) - wasCopied(b) || compareTwins(a, b));
	}
}

/** By the number of their material. Copies that were made by hand have the same one: they come after the file that is older. */
async function readMaterialFiles(
	projectPath: string,
	moves: MovedPath[],
	fail = (_path: string, _error: unknown) => {},
): Promise<ReadonlyMap<number, MaterialFile[]>> {
	const filesByNumber = new Map<number, MaterialFile[]>();
	for await (const { name, content } of readFiles(projectPath, await listMaterialFiles(projectPath))) {
		const path = paths.join(projectPath, name);
		try {
			const text = decodeText(content);
			const record = parseJson(replaceMovedPaths(chooseFirstVersion(text), moves));
			if (!isRecord(record) || typeof record.uniqueId !== "number" || record.uniqueId === 0) {
				continue;
			}
			const copies = filesByNumber.get(record.uniqueId) ?? [];
			// What lies beside the assets may be a backup of them.
			if (copies.length === 0 || name.startsWith("assets/")) {
				filesByNumber.set(record.uniqueId, [...copies, { path, text, record }]);
			}
		} catch (error) {
			fail(path, error);
		}
	}
	if (filesByNumber.size > 0) {
		const several = [...filesByNumber.values()].filter(({ length }) => length > 1);
		await sortByAge(projectPath, several, (await readNote<Originals>(projectPath, originalsNote)) ?? {});
		const present = [...filesByNumber].map(([number, [original]]) => [number, paths.relative(projectPath, original!.path)]); // each has one
		await writeNote(projectPath, originalsNote, Object.fromEntries(present)).catch(() => {}); // the disk may be read-only
	}
	return filesByNumber;
}

/** The materials in the project's files, by their `uniqueId`. Damaged files are skipped; the next save reports them. */
export async function findStoredMaterials(projectPath: string, moves: MovedPath[]): Promise<ReadonlyMap<number, PlainRecord>> {
	const records = [...(await readMaterialFiles(projectPath, moves)).values()].map(([file]) => file!.record); // each number has a file
	// Without a type, the file only contains an id, and the scene has the material itself.
	return new Map(records.filter(({ customType }) => customType).map((record) => [record.uniqueId, record]));
}

/** The absolute path of the file that holds the material with this number. */
export const findMaterialFile = async (projectPath: string, uniqueId: number): Promise<string | undefined> =>
	(await readMaterialFiles(projectPath, [])).get(uniqueId)?.[0]?.path;

async function separate({ path, record }: MaterialFile): Promise<PlainRecord> {
	const separated = withNewIds(record);
	await replaceFile(path, toTextAsRead(separated, "\t"));
	return separated;
}

/** Nobody else writes the project's materials meanwhile: two scenes that are saved at once would overwrite each other's edits. */
export const whileMaterialsRest = <T>(projectPath: string, work: () => Promise<T>): Promise<T> =>
	withProjectLock(projectPath, "materials", work);

/** What a file of the open project holds. A copy that was made by hand becomes a material of its own with its first use. */
export async function readMaterialFile(path: string): Promise<PlainRecord> {
	const moves = await findMovedPathsHere();
	const record = nameByPresentPaths(await files.readJson<PlainRecord>(path), moves);
	const root = getProjectAssetsRootUrl();
	if (!root || !record?.uniqueId) {
		return record;
	}
	return whileMaterialsRest(root, async () => {
		const [, ...copies] = (await readMaterialFiles(root, moves)).get(record.uniqueId) ?? [];
		const copy = copies.find((file) => file.path === path);
		return copy ? separate(copy) : record;
	});
}

/** Includes values of its file that this version doesn't know. */
export function toMaterialText(material: Material): string {
	const record = material.serialize();
	restoreMissingReferences(material, record);
	return writeEndless(JSON.stringify(record, null, "\t"));
}

export const listMaterials = (scene: Scene): Material[] =>
	listOwnMaterials(scene).filter((material) => !(material instanceof UnreadMaterial));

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
	isSame(getSceneFiles(scene).materials.get(record.uniqueId)?.stored, record);

/** What the material's file should contain. */
export const describeMaterial = (material: Material): PlainRecord => JSON.parse(readWithoutPreview(() => toMaterialText(material)));

/** Remembers that the material and its file have the same content. */
export function rememberMaterial(material: Material, stored: PlainRecord): void {
	getSceneFiles(material.getScene()).materials.set(material.uniqueId, { ours: describeMaterial(material), stored });
}

/** Writes the files of the scene's materials again as this window has last read or written them, if `isTakenBack` says so. */
export async function rewriteMaterialFiles(scene: Scene, projectPath: string, isTakenBack: (name: string) => boolean): Promise<void> {
	const { materials } = getSceneFiles(scene);
	for (const [uniqueId, [file]] of await readMaterialFiles(projectPath, [])) {
		const { path, record } = file!; // each number has one
		const stored = materials.get(uniqueId)?.stored;
		if (stored && !isSame(record, stored) && isTakenBack(paths.relative(projectPath, path))) {
			await replaceFile(path, toTextAsRead(stored, "\t"));
		}
	}
}

/** Writes edited materials of the scene to their files. False if one could not be written. */
export const refreshMaterialFiles = (editor: EditorWindow, scene: Scene, projectPath: string): Promise<boolean> =>
	whileMaterialsRest(projectPath, () => writeEditedMaterials(editor, scene, projectPath));

async function writeEditedMaterials(editor: EditorWindow, scene: Scene, projectPath: string): Promise<boolean> {
	const { console } = editor.layout;
	const { materials: known, assetCopies } = getSceneFiles(scene);
	const materials = new Map(listMaterials(scene).map((material) => [material.uniqueId, material]));
	let isComplete = true;
	const contested: FileNews[] = [];
	// This doesn't count as a failure of the save: the scene's files contain its materials as well.
	const tellUnread = (path: string, error: unknown) =>
		console.error(`"${path}" can't be read as a material, and stays as it is: ${reasonOf(error)}`);
	for (const [uniqueId, [file, ...copies]] of await readMaterialFiles(projectPath, [], tellUnread)) {
		const { path, text, record } = file!; // each number has one
		const material = materials.get(uniqueId);
		const ours = material && describeMaterial(material);
		// Others may have made the file while this scene was open.
		const before = known.get(uniqueId)?.ours ?? assetCopies.get(uniqueId)?.ours;
		if (!ours || isSame(before, ours)) {
			continue; // it wasn't edited here
		}
		try {
			// Written anew, the file would be the younger one.
			await Promise.all(copies.map(separate));
			const { value, conflicts } = merge({ before, theirs: record, ours });
			const stored = value as PlainRecord; // merging records gives a record
			const content = toTextAsRead(stored, "\t");
			if (conflicts.length > 0 && record.customType && !isKnownMaterial(scene, record)) {
				await replaceOthers(path, content);
				contested.push({ kind: "replaced", name: paths.relative(projectPath, path), contested: nameValues(conflicts) });
			} else if (withLineEndsOf(text, content) !== text) {
				await replaceFile(path, content);
			}
			known.set(uniqueId, { ours, stored });
		} catch (error) {
			isComplete = false;
			console.error(`Failed to update material file "${path}": ${reasonOf(error)}`);
		}
	}
	reportNews(console, await describeNews(projectPath, contested));
	return isComplete;
}
