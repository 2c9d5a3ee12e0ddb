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

const getNumberKey = (extension: string) => findAssetFacts(`*${extension}`)?.foundBy ?? "uniqueId";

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

export class NumberedFile {
	private _record: PlainRecord | undefined;

	constructor(
		readonly path: string,
		readonly text: string,
		private readonly _moves: MovedPath[],
	) {}

	/** With the present paths of moved assets. Of thousands of files, few are asked for it. */
	get record(): PlainRecord {
		this._record ??= parseJson(replaceMovedPaths(chooseFirstVersion(this.text), this._moves)) as PlainRecord; // its number was read
		return this._record;
	}
}

/** What a file holds, or why it can't be read. */
interface Reading {
	tag: string | null;
	text: string;
	number?: unknown;
	error?: unknown;
}

/** The last one of each file, by its path. */
const readings = new Map<string, Reading>();

/** By the list of files: the paths of those that were the only ones with their number when all were last looked at. */
const singles = new Map<string, ReadonlyMap<string, unknown>>();

const getListName = (projectPath: string, extension: string) => paths.join(projectPath, `*${extension}`);

function findNumber(text: string, key: string): unknown {
	const record: unknown = parseJson(chooseFirstVersion(text));
	const number = isRecord(record) && record[key];
	return number && typeof number !== "object" ? number : undefined;
}

/** Only reads files that have changed since the last call. */
async function readChanged(projectPath: string, names: string[], key: string): Promise<[path: string, Reading][]> {
	const all = names.map((name) => paths.join(projectPath, name));
	const tags = await files.getTags(all); // one for each
	const changed = new Map(
		names.flatMap((name, index) => (tags[index] && readings.get(all[index]!)?.tag === tags[index] ? [] : [[name, index]])),
	);
	for await (const { name, content } of readFiles(projectPath, [...changed.keys()])) {
		const index = changed.get(name)!; // it was asked for
		// Another program may just have it in use: then it can be read the next time, though it hasn't changed.
		const reading: Reading = { tag: content instanceof Error ? null : tags[index]!, text: "" };
		try {
			reading.text = decodeText(content);
			reading.number = findNumber(reading.text, key);
		} catch (error) {
			reading.error = error;
		}
		readings.set(all[index]!, reading);
	}
	return all.map((path) => [path, readings.get(path)!]); // each was read once
}

/**
 * As it is now: others may have written it with the same size and date. Ask for each file that you are about to write. Fails if another
 * one has taken its place, as when two files of an archive exchange their names.
 */
export async function readAnew({ path, record: { uniqueId } }: NumberedFile): Promise<NumberedFile> {
	const present = new NumberedFile(path, await files.readText(path), []);
	if (present.record.uniqueId !== uniqueId) {
		readings.clear();
		throw new Error("another file has taken its place. Save again");
	}
	return present;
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
	const assets = paths.join(projectPath, "assets/");
	const isInAssets = ({ path }: Pick<NumberedFile, "path">) => path.startsWith(assets);
	const names = await listAssetsFirst(projectPath, extension);
	for (const [path, { text, number, error }] of await readChanged(projectPath, names, getNumberKey(extension))) {
		const copies = filesByNumber.get(number) ?? [];
		if (error !== undefined) {
			fail(path, error);
			// What lies beside the assets may be a backup of them.
		} else if (number !== undefined && (!copies.some(isInAssets) || isInAssets({ path }))) {
			filesByNumber.set(number, [...copies, new NumberedFile(path, text, moves)]);
		}
	}
	const several = [...filesByNumber.values()].filter(({ length }) => length > 1);
	const alone = new Map([...filesByNumber].flatMap(([number, copies]) => (copies.length === 1 ? [[copies[0]!.path, number]] : [])));
	const before = singles.get(getListName(projectPath, extension)) ?? new Map();
	singles.set(getListName(projectPath, extension), alone);
	// Most calls find the same files as the last one, and their originals are noted.
	if (several.length > 0 || alone.size !== before.size || [...alone].some(([path, number]) => before.get(path) !== number)) {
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
	const number = record[getNumberKey(getExtension(path))];
	// Of hundreds that come at once, only the first asks for all others.
	if (!number || singles.get(getListName(projectPath, getExtension(path)))?.get(path) === number) {
		return null;
	}
	const [original] = (await readNumberedFiles(projectPath, getExtension(path), moves)).get(number) ?? [];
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
