import { files, paths, system } from "desktop-shell/page";
import { binaryMorphArrays, type PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { getGeometrySize } from "../../kinds/mesh/merged-geometry.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import { runGit } from "./git.ts";
import type { ObjectIds } from "./merge-conflicts.ts";

// Git can't merge the vertices of a mesh. If both sides have changed them, it keeps one version, which may not match the mesh's
// record. If one side has removed a mesh that the other has edited, the record is kept, but the vertices are missing.

/** Commits that may still contain a missing file. */
const sources = ["HEAD", "MERGE_HEAD", "CHERRY_PICK_HEAD", "REBASE_HEAD", "refs/stash"];

export const isData = (name: string) => /\.korvalebinary\w+$/.test(name);

/** In bytes. */
const getDataSize = (record: PlainRecord): number =>
	record._binaryInfo
		? getGeometrySize(record._binaryInfo)
		: Math.max(...binaryMorphArrays.map((key) => (record[`${key}Offset`] ?? 0) + 4 * (record[`${key}Count`] ?? 0)));

/** The sizes of data files according to the records in these files. */
async function readSizes(projectFolder: string, names: string[]): Promise<Map<string, Set<number>>> {
	const sizes = new Map<string, Set<number>>();
	for await (const { name, content } of readFiles(projectFolder, names)) {
		const { meshes = [], targets = [] } = parseRecord(content) ?? {}; // the loader reports damaged files
		for (const record of [...meshes, ...targets].filter(({ delayLoadingFile }) => delayLoadingFile)) {
			const data = paths.join(findPackage(name)!, ...record.delayLoadingFile.split("/").slice(-2)); // all lie in scene folders
			sizes.set(data, (sizes.get(data) ?? new Set()).add(getDataSize(record)));
		}
	}
	return sizes;
}

/** The files of scenes that refer to any of these data files. */
async function findRecords(projectFolder: string, data: string[]): Promise<string[]> {
	if (data.length === 0) {
		return [];
	}
	const search = ["grep", "--files-with-matches", "-z", "--fixed-strings", "-f", "-", "--", "*.json"];
	const output = await runGit(projectFolder, search, data.map((name) => paths.basename(name)).join("\n")).catch(() => ""); // it fails when there is none
	return output.split("\0").filter(findPackage);
}

/** Restores data files whose size doesn't match their records from the commit in which it does. Replaced files go to the trash. */
export async function chooseData(projectFolder: string, unmerged: ReadonlyMap<string, ObjectIds>): Promise<void> {
	const inScenes = [...unmerged].filter(([name]) => isAsset(findPackage(name) ?? "", "scene"));
	const contested = inScenes.flatMap(([name, { ours, theirs }]) => (isData(name) && ours && theirs ? [name] : []));
	const removed = inScenes.flatMap(([name, { ours, theirs }]) => (!isData(name) && !(ours && theirs) ? [name] : []));
	for (const [name, fitting] of await readSizes(projectFolder, [...removed, ...(await findRecords(projectFolder, contested))])) {
		const path = paths.join(projectFolder, name);
		const status = await files.stat(path);
		if (status && (fitting.has(status.size) || !contested.includes(name))) {
			continue;
		}
		const objects = sources.map((source) => `${source}:./${name}`).join("\n");
		const sizes = (await runGit(projectFolder, ["cat-file", "--batch-check=%(objectsize)"], objects)).split("\n");
		const source = sources.find((_, index) => fitting.has(Number(sizes[index])));
		if (source && (!status || system.trash([path]))) {
			await runGit(projectFolder, ["restore", "--worktree", `--source=${source}`, "--", name]);
		}
	}
}
