import { paths } from "desktop-shell/page";
import { binaryMorphArrays, type PlainRecord } from "korvale";
import { findPackage } from "../../assets/index.ts";
import { isDataFile } from "../../kinds/files/data-files.ts";
import { getDataNameOf, listDataOwners } from "../../kinds/files/merge/data-digests.ts";
import { getGeometrySize } from "../../kinds/mesh/merged-geometry.ts";
import { isShape } from "../../kinds/mesh/shapes.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import { runGit } from "./git.ts";

// The vertices of a mesh lie in a file of their own, which only fits with a record that describes it. Git merges both apart.

/** In bytes. */
const getDataSize = (record: PlainRecord): number =>
	record._binaryInfo
		? getGeometrySize(record._binaryInfo)
		: Math.max(...binaryMorphArrays.map((key) => (record[`${key}Offset`] ?? 0) + 4 * (record[`${key}Count`] ?? 0)));

/** A pattern for the objects of a scene, whose name may hold characters that have a meaning in patterns. */
const toObjectFiles = (scene: string): string => `${scene.replace(/[[*?\\]/g, "\\$&")}/*.json`;

interface DataUsers {
	/** The sizes that a data file must have according to the records that refer to it. */
	sizes: Set<number>;
	/** The files with these records, except those of primitives, which are built from their values. */
	files: Set<string>;
}

async function findUsers(projectFolder: string, names: string[]): Promise<Map<string, DataUsers>> {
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

interface Fitting {
	name: string;
	/** The ids of the versions that fit, in the order in which they were given. */
	ids: string[];
	users: Iterable<string>;
}

/** Finds out which versions of files, as git knows them, have the size that the records tell. Other files than those with data fit always. */
export async function findFitting(projectFolder: string, candidates: [name: string, versions: string[]][]): Promise<Fitting[]> {
	const users = await findUsers(projectFolder, candidates.map(([name]) => name)); // biome-ignore format: one line
	const versions = candidates.flatMap(([, versions]) => versions);
	const output = await runGit(projectFolder, ["cat-file", "--batch-check=%(objectname) %(objectsize)"], versions.join("\n"));
	const lines = output.split("\n"); // one for each
	return candidates.map(([name, { length }]) => {
		const { sizes, files } = users.get(name)!; // looked up for all of them
		const found = lines.splice(0, length).flatMap((line) => [...line.matchAll(/^(\w+) (\d+)$/g)]); // git may not have it
		const fitting = found.filter(([, , size]) => !isDataFile(name) || sizes.has(Number(size)));
		return { name, ids: fitting.map(([, id]) => id!), users: files };
	});
}
