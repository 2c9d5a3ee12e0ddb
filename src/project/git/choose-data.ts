import { files, paths, system } from "desktop-shell/page";
import { binaryMorphArrays, type PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { getGeometrySize } from "../../kinds/mesh/merged-geometry.ts";
import { isShape } from "../../kinds/mesh/shapes.ts";
import { createLimiter } from "../../tools/limiter.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import { runGit } from "./git.ts";
import type { Unmerged } from "./unmerged.ts";

// Git can't merge the vertices of a mesh. If both sides have changed them, it keeps one version, which may not match the mesh's
// record. If one side has removed a mesh that the other has edited or cloned, the vertices are missing.

export const isData = (name: string) => /\.korvalebinary\w+$/.test(name);

/** Whether a file belongs to all objects that use it, and not only to the one for which it was made. */
export const isShared = (name: string) => isData(name) || name.startsWith("skeletons/");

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

async function findUsers(projectFolder: string, names: string[]): Promise<Map<string, DataUsers>> {
	const users = new Map(names.map((name): [string, DataUsers] => [name, { sizes: new Set(), files: new Set() }]));
	const scenes = new Set(names.map((name) => `${findPackage(name)}/*.json`));
	const search = ["grep", "--files-with-matches", "--untracked", "-z", "--fixed-strings", "-f", "-", "--", ...scenes];
	const basenames = names.map((name) => paths.basename(name)).join("\n");
	const found = await runGit(projectFolder, search, basenames).catch(() => ""); // it fails when there is none
	for await (const { name: file, content } of readFiles(projectFolder, found.split("\0").filter(Boolean))) {
		const { meshes = [], targets = [] } = parseRecord(content) ?? {}; // the loader reports damaged files
		for (const record of [...meshes, ...targets].filter(({ delayLoadingFile }) => delayLoadingFile)) {
			const data = paths.join(findPackage(file)!, ...record.delayLoadingFile.split("/").slice(-2)); // all lie in scene folders
			const known = users.get(data);
			known?.sizes.add(getDataSize(record));
			!isShape(record.metadata) && known?.files.add(file);
		}
	}
	return users;
}

/** The sizes of files in git's object database; NaN for those that it doesn't have. */
async function readObjectSizes(projectFolder: string, objects: string[]): Promise<Map<string, number>> {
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
		isAsset(findPackage(name) ?? "", "scene") && isData(name) && ours && theirs ? { name, ours, theirs } : [],
	);
	if (contested.length === 0) {
		return [];
	}
	const users = await findUsers(
		projectFolder,
		contested.map(({ name }) => name),
	);
	const sizes = await readObjectSizes(
		projectFolder,
		contested.flatMap(({ ours, theirs }) => [ours, theirs]),
	);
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
			await runGit(projectFolder, ["checkout", (chosen === ours) === Boolean(movedCommit) ? "--theirs" : "--ours", "--", name]);
		}
		if (fitting.length > 1 && ours !== theirs) {
			undecided.push(...userNames);
		}
	}
	return undecided;
}

const searchedCommits = 30;

/** Many files are read at once, but git only does one thing at a time. */
const inTurn = createLimiter(1);

/**
 * Brings back data and skeletons that were removed together with the object for which they were made, though others still refer to
 * them: in the newest version, for data one whose size is that of their records. Fails while another git command is running, since that
 * may be about to write it.
 */
export const restoreShared = (projectFolder: string, names: string[]): Promise<void> => inTurn(() => restore(projectFolder, names));

async function restore(projectFolder: string, names: string[]): Promise<void> {
	const options = ["--ignore-missing", "--since=1.year.ago", `-${searchedCommits}`, "--format=%H", "HEAD", "MERGE_HEAD"];
	const commits = (await runGit(projectFolder, ["log", ...options, "--", ...names])).split("\n").filter(Boolean);
	const sources = ["HEAD", ...commits.flatMap((commit) => [commit, `${commit}^`])];
	const toObject = (source: string, name: string) => `${source}:./${name}`;
	const sizes = await readObjectSizes(
		projectFolder,
		names.flatMap((name) => sources.map((source) => toObject(source, name))),
	);
	const users = await findUsers(projectFolder, names);
	const isIn = (source: string, name: string) => {
		const size = sizes.get(toObject(source, name))!;
		return isData(name) ? users.get(name)!.sizes.has(size) : size > 0;
	};
	const chosen = new Map(names.map((name) => [name, sources.find((source) => isIn(source, name))]));
	for (const source of new Set(chosen.values())) {
		const found = names.filter((name) => chosen.get(name) === source);
		if (source) {
			await runGit(projectFolder, ["restore", "--worktree", `--source=${source}`, "--", ...found]);
		}
	}
}
