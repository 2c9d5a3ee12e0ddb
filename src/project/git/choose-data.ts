import { files, paths, system } from "desktop-shell/page";
import { binaryMorphArrays, type PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { getDataNameOf, listDataOwners } from "../../kinds/files/merge/data-digests.ts";
import { getGeometrySize } from "../../kinds/mesh/merged-geometry.ts";
import { isShape } from "../../kinds/mesh/shapes.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import { runGit, toObjectFiles } from "./git.ts";
import type { Unmerged } from "./unmerged.ts";

// Git can't merge the vertices of a mesh. If both sides have changed them, it keeps one version, which may not match the mesh's record.

/** In bytes. */
const getDataSize = (record: PlainRecord): number =>
	record._binaryInfo
		? getGeometrySize(record._binaryInfo)
		: Math.max(...binaryMorphArrays.map((key) => (record[`${key}Offset`] ?? 0) + 4 * (record[`${key}Count`] ?? 0)));

interface DataUsers {
	/** The sizes that a data file must have according to the records that refer to it. */
	sizes: Set<number>;
	/** The files with these records, except those of primitives, which are built from their values. */
	files: Set<string>;
}

export async function findUsers(projectFolder: string, names: string[]): Promise<Map<string, DataUsers>> {
	const users = new Map(names.map((name): [string, DataUsers] => [name, { sizes: new Set(), files: new Set() }]));
	const scenes = new Set(names.map((name) => toObjectFiles(findPackage(name)!)));
	const search = ["grep", "--files-with-matches", "--untracked", "-z", "--fixed-strings", "-f", "-", "--", ...scenes];
	const basenames = names.map((name) => paths.basename(name)).join("\n");
	const found = await runGit(projectFolder, search, basenames).catch(() => ""); // it fails when there is none
	for await (const { name: file, content } of readFiles(projectFolder, found.split("\0").filter(Boolean))) {
		// The loader reports damaged files.
		for (const record of listDataOwners(parseRecord(content) ?? {})) {
			const known = users.get(`${findPackage(file)}/${getDataNameOf(record)}`);
			known?.sizes.add(getDataSize(record));
			!isShape(record.metadata) && known?.files.add(file);
		}
	}
	return users;
}

/** The sizes of files in git's object database; NaN for those that it doesn't have. */
export async function readObjectSizes(projectFolder: string, objects: string[]): Promise<Map<string, number>> {
	const output = await runGit(projectFolder, ["cat-file", "--batch-check=%(objectsize)"], objects.join("\n"));
	const sizes = output.split("\n").map(Number);
	return new Map(objects.map((object, index) => [object, sizes[index]!]));
}

/**
 * Where both sides have changed data, takes the version whose size is that of its records. Replaced files go to the trash. Returns the
 * names of files for whose records both versions would do.
 */
export async function chooseData(projectFolder: string, { versions, movedCommit }: Unmerged): Promise<string[]> {
	const contested = [...versions].flatMap(([name, { ours, theirs }]) =>
		isAsset(findPackage(name) ?? "", "scene") && isDataFile(name) && ours && theirs && ours !== theirs ? { name, ours, theirs } : [],
	);
	if (contested.length === 0) {
		return [];
	}
	const names = contested.map(({ name }) => name);
	const users = await findUsers(projectFolder, names);
	const ids = contested.flatMap(({ ours, theirs }) => [ours, theirs]);
	const sizes = await readObjectSizes(projectFolder, ids);
	// As git calls the sides.
	const [own, other] = movedCommit ? (["--theirs", "--ours"] as const) : (["--ours", "--theirs"] as const);
	const undecided: string[] = [];
	for (const { name, ours, theirs } of contested) {
		const { sizes: wanted, files: userNames } = users.get(name)!; // looked up for all of them
		const path = paths.join(projectFolder, name);
		const status = await files.stat(path);
		const fitting = [ours, theirs].filter((id) => wanted.has(sizes.get(id)!));
		const [chosen] = fitting;
		// What git has left there is the version that it takes for the user's.
		const isTheirs = async () => movedCommit && chosen === ours && (await runGit(projectFolder, ["hash-object", name])).trim() === theirs;
		if (status && chosen && (!wanted.has(status.size) || (await isTheirs())) && system.trash([path])) {
			await runGit(projectFolder, ["checkout", chosen === ours ? own : other, "--", name]);
		}
		if (fitting.length > 1) {
			undecided.push(...userNames);
		}
	}
	return undecided;
}
