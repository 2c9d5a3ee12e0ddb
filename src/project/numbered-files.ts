import { chooseFirstVersion, parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findAssetFacts, getExtension } from "../assets/index.ts";
import { isRecord, toTextAsRead } from "../kinds/files/unread-values.ts";
import { withNewIds } from "../tools/new-ids.ts";
import { getProjectAssetsRootUrl } from "../tools/project-configuration.ts";
import { withProjectLock } from "../tools/project-lock.ts";
import { ifMissing } from "../tools/reason.ts";
import { findFirstCommits } from "./git/first-commits.ts";
import { decodeText, parseRecord, readFiles } from "./load/read-files.ts";
import { findAllMovedPaths, findMovedPathsHere, nameByPresentPaths } from "./moves/asset-moves.ts";
import { type MovedPath, replaceMovedPaths } from "./moves/rewrite/replace-paths.ts";
import { readNote, writeNote } from "./notes.ts";
import { replaceFile } from "./replace-others.ts";

// Scenes know materials, menus and effects by a number in their files. A file that was copied by hand has that of its original, until it
// is used or saved itself.

/** Folders without files of the user: installed packages, build output and scenes. */
const ignored = ["**/node_modules/**", "dist/**", "out/**", "build/**", "public/scene/**", "**/*.scene/**"];

/** The user's files with an extension, by their paths in the project. */
export const listOwnFiles = (projectPath: string, extension: string): Promise<string[]> =>
	files.glob(`**/*${extension}`, { cwd: projectPath, ignore: ignored, nodir: true });

/** As names in the project, those among its assets first. */
export async function listAssetsFirst(projectPath: string, extension: string): Promise<string[]> {
	const names = await listOwnFiles(projectPath, extension);
	const isAsset = (name: string) => name.startsWith("assets/");
	return [...names.filter(isAsset), ...names.filter((name) => !isAsset(name))];
}

export interface NumberedFile {
	path: string;
	text: string;
	/** With the present paths of moved assets. */
	record: PlainRecord;
}

/** By number: the name of the file that had it when this copy of the project was last read, also if that is gone. */
type Originals = Record<string, string>;

const readOriginals = async (projectPath: string, extension: string): Promise<Originals> =>
	(await readNote<Originals>(projectPath, `originals${extension}`)) ?? {};

/** Also of files that are gone. */
export const listFormerNumbers = async (projectPath: string, extension: string): Promise<number[]> =>
	Object.keys(await readOriginals(projectPath, extension)).map(Number);

/**
 * Puts each original first. Git knows when files were committed, and else the one that was there before its copies counts. Dates come
 * last: whatever writes a file anew makes it the youngest.
 */
async function sortByAge(projectPath: string, groups: NumberedFile[][], originals: Set<string>): Promise<void> {
	const copies = groups.flat();
	const nameOf = ({ path }: NumberedFile) => paths.relative(projectPath, path);
	const wasCopied = (file: NumberedFile) => Number(!originals.has(nameOf(file)));
	const commits = await findFirstCommits(projectPath, copies.map(nameOf));
	const dates = new Map(await Promise.all(copies.map(async (file) => [file, (await files.stat(file.path))?.created ?? 0] as const)));
	const commitOf = (file: NumberedFile) => commits.get(nameOf(file))!; // each was asked for
	const compareUncommitted = (a: NumberedFile, b: NumberedFile) => wasCopied(a) - wasCopied(b) || dates.get(a)! - dates.get(b)!;
	for (const group of groups) {
		// Of two that were committed together, the shorter name counts: all clones must choose the same.
		group.sort(
			(a, b) => commitOf(a) - commitOf(b) || (Number.isFinite(commitOf(a)) ? a.path.length - b.path.length : compareUncommitted(a, b)),
		);
	}
}

/** By their numbers. Copies that were made by hand have the same one: they come after the file that is older. */
export async function readNumberedFiles(
	projectPath: string,
	extension: string,
	moves: MovedPath[],
	fail = (_path: string, _error: unknown) => {},
): Promise<ReadonlyMap<unknown, NumberedFile[]>> {
	const filesByNumber = new Map<unknown, NumberedFile[]>();
	const isInAssets = ({ path }: NumberedFile) => paths.isInside(paths.join(projectPath, "assets"), path);
	const { foundBy = "uniqueId" } = findAssetFacts(`*${extension}`) ?? {};
	for await (const { name, content } of readFiles(projectPath, await listAssetsFirst(projectPath, extension))) {
		const path = paths.join(projectPath, name);
		try {
			const text = decodeText(content);
			const record = parseJson(replaceMovedPaths(chooseFirstVersion(text), moves));
			const number = isRecord(record) && record[foundBy];
			if (!isRecord(record) || !number || typeof number === "object") {
				continue;
			}
			const copies = filesByNumber.get(number) ?? [];
			// What lies beside the assets may be a backup of them.
			if (!copies.some(isInAssets) || name.startsWith("assets/")) {
				filesByNumber.set(number, [...copies, { path, text, record }]);
			}
		} catch (error) {
			fail(path, error);
		}
	}
	if (filesByNumber.size > 0) {
		const several = [...filesByNumber.values()].filter(({ length }) => length > 1);
		const originals = await readOriginals(projectPath, extension);
		const present = nameByPresentPaths(originals, several.length > 0 ? await findAllMovedPaths(projectPath) : []);
		await sortByAge(projectPath, several, new Set(Object.values(present)));
		const first = [...filesByNumber].map(([number, [original]]) => [number, paths.relative(projectPath, original!.path)]); // each has one
		await writeNote(projectPath, `originals${extension}`, { ...originals, ...Object.fromEntries(first) }).catch(() => {}); // the disk may be read-only
	}
	return filesByNumber;
}

/** Makes a copy a file of its own. */
export async function separate({ path, record }: Pick<NumberedFile, "path" | "record">): Promise<PlainRecord> {
	const separated = withNewIds(record);
	await replaceFile(path, toTextAsRead(separated, "\t"));
	return separated;
}

/** Nobody else writes the project's materials, menus and effects meanwhile: two windows that save at once would overwrite each other's. */
export const whileNumberedFilesRest = <T>(projectPath: string, work: () => Promise<T>): Promise<T> =>
	withProjectLock(projectPath, "materials", work);

/** If the file was copied by hand, it becomes one of its own now. Returns its new record, or null if it needs none. */
async function separateCopy(projectPath: string, path: string, record: PlainRecord, moves: MovedPath[]): Promise<PlainRecord | null> {
	const number = record[findAssetFacts(path)?.foundBy ?? "uniqueId"];
	const [original] = (number && (await readNumberedFiles(projectPath, getExtension(path), moves)).get(number)) || [];
	return original && original.path !== path ? separate({ path, record }) : null;
}

/** The numbers that a copy gets with its first save, in place of those of its original. */
export async function takeOwnNumbers(projectPath: string, path: string): Promise<PlainRecord | null> {
	const record = parseRecord(await files.readText(path).catch(ifMissing("")));
	const { id, uniqueId } = (record && (await separateCopy(projectPath, path, record, []))) ?? {};
	return uniqueId ? { ...(id !== undefined && { id }), uniqueId } : null;
}

/** What a material, menu or effect of the open project holds. A copy that was made by hand becomes one of its own with its first use. */
export async function readNumberedFile(path: string): Promise<PlainRecord> {
	const moves = await findMovedPathsHere();
	const record = nameByPresentPaths(await files.readJson<PlainRecord>(path), moves);
	const root = getProjectAssetsRootUrl();
	if (!root || !isRecord(record) || !paths.isInside(root, path)) {
		return record;
	}
	return whileNumberedFilesRest(root, async () => (await separateCopy(root, path, record, moves)) ?? record);
}
