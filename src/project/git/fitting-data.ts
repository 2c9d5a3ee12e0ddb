import { paths } from "desktop-shell/page";
import { binaryMorphArrays, type PlainRecord } from "korvale";
import { findPackage } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { getDataNameOf, listDataOwners } from "../../kinds/files/merge/data-digests.ts";
import { getGeometrySize } from "../../kinds/mesh/merged-geometry.ts";
import { isShape } from "../../kinds/mesh/shapes.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import { readObjects, runGit } from "./git.ts";

// The vertices of a mesh lie in a file of their own, which only fits with a record that describes it. Git merges both apart.

/** In bytes. */
const getDataSize = (record: PlainRecord): number =>
	record._binaryInfo
		? getGeometrySize({ ...record._binaryInfo, ...record._furtherBinaryInfo })
		: Math.max(...binaryMorphArrays.map((key) => (record[`${key}Offset`] ?? 0) + 4 * (record[`${key}Count`] ?? 0)));

/** Ids and sizes in bytes, one for each name, which is an id, or a commit and a path. Undefined where git doesn't have it. */
async function readVersions(projectFolder: string, names: string[]): Promise<({ id: string; size: number } | undefined)[]> {
	const output = await runGit(projectFolder, ["cat-file", "--batch-check=%(objectname) %(objectsize)"], names.join("\n"));
	const found = output.split("\n").map((line) => /^(\w+) (\d+)$/.exec(line) ?? []);
	// Git LFS leaves a short text in place of a large file, and that tells the size.
	const short = found.flatMap(([, id, size]) => (id && Number(size) < 1000 ? id : []));
	const sizes = await readObjects(projectFolder, short, (text) => /^size (\d+)$/m.exec(text)?.[1]);
	return found.map(([, id, size]) => (id ? { id, size: Number(sizes.get(id) ?? size) } : undefined));
}

/**
 * Chooses from versions of files, as git knows them. Those with data only fit if they have the size that the present records tell. Returns
 * the id of the first that fits, and the files with such records, except those of primitives, which are built from their values.
 */
export async function findFitting(projectFolder: string, candidates: ReadonlyMap<string, string[]>) {
	if (candidates.size === 0) {
		return [];
	}
	const names = [...candidates.keys()];
	const sizes = new Map(names.map((name) => [name, new Set<number>()]));
	const users = new Map(names.map((name) => [name, new Set<string>()]));
	const scenes = new Set(names.map((name) => findPackage(name)!)); // all lie in scene folders
	const search = ["grep", "--files-with-matches", "--untracked", "-z", "--fixed-strings", "-f", "-", "--", ...scenes];
	const basenames = names.map((name) => paths.basename(name)).join("\n");
	const found = await runGit(projectFolder, [...search, ":(exclude)*.korvalebinary*"], basenames).catch(() => ""); // it fails when there is none
	for await (const { name: file, content } of readFiles(projectFolder, found.split("\0").filter(Boolean))) {
		// The loader reports damaged files.
		for (const record of listDataOwners(parseRecord(content) ?? {})) {
			const name = `${findPackage(file)}/${getDataNameOf(record)}`;
			sizes.get(name)?.add(getDataSize(record));
			!isShape(record.metadata) && users.get(name)?.add(file);
		}
	}
	const versions = await readVersions(projectFolder, [...candidates.values()].flat());
	return names.map((name) => {
		const own = versions.splice(0, candidates.get(name)!.length);
		const fitting = own.find((version) => version && (!isDataFile(name) || sizes.get(name)!.has(version.size)));
		return { name, id: fitting?.id, users: users.get(name)! };
	});
}
