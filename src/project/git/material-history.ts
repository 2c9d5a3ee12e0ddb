import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isSame, merge } from "../../kinds/files/merge/merge.ts";
import type { MaterialVersion } from "../../kinds/files/scene-file-kind.ts";
import { parseRecord } from "../load/read-files.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { readObjects, runGit } from "./git.ts";

// The file of each mesh has a copy of its material. If one side has changed the material while the other gave it to more meshes, git
// merges them without a conflict, and the new copies are outdated. They get all changes that commits have made to the others.

/** What a commit has changed, by the ids of meshes: the files before and after it, by their ids in git's object database. */
type Commit = Map<string, { before?: string; after?: string }>;

const searchedCommits = 200;

/** How the meshes of a scene (its path in the project) came to be what they are. The last entry is what nobody has committed yet. */
export async function readMeshHistory(projectFolder: string, scene: string): Promise<Commit[]> {
	const folders = [scene, ...listFormerPaths(scene)].map((path) => `${path}/meshes`);
	const read = (...args: string[]) => runGit(projectFolder, ["-c", "core.quotePath=false", ...args, "--", ...folders]);
	const format = ["--raw", "--no-abbrev", "--no-renames", "--relative"];
	// Merges count with all that they have brought.
	const log = await read("log", `-${searchedCommits}`, "--first-parent", "-m", "--reverse", "--format=tformat:commit", ...format);
	const history = [...log.split("commit\n"), await read("diff", "HEAD", ...format)].map((lines) => {
		const commit: Commit = new Map();
		for (const [, before, after, path] of lines.matchAll(/^:\d+ \d+ (\w+) (\w+) \w+\t(.+)$/gm)) {
			const mesh = paths.basename(path!, ".json");
			// A renamed scene has lost the file in one folder, and got it in another.
			commit.set(mesh, { ...commit.get(mesh), ...(/[^0]/.test(before!) && { before }), ...(/[^0]/.test(after!) && { after }) });
		}
		return commit;
	});
	// Where git could not merge a file, it has changed since the common ancestor.
	for (const [, before, path] of (await read("ls-files", "--unmerged")).matchAll(/^\d+ (\w+) 1\t(.+)$/gm)) {
		history.at(-1)!.set(paths.basename(path!, ".json"), { before });
	}
	return history;
}

/**
 * Merges the versions that files have of a material. Where they contradict each other, the one that was changed last counts, and is
 * returned as `last`.
 */
export async function mergeVersions(
	projectFolder: string,
	history: Commit[],
	versions: MaterialVersion[],
): Promise<{ record: PlainRecord; last?: MaterialVersion }> {
	// A commit changes the material in the same way in all files that are up to date.
	const changes = history.flatMap((commit) =>
		versions.flatMap((version) => {
			const mesh = version.meshes.find((mesh) => commit.get(mesh)?.before) ?? version.meshes.find((mesh) => commit.has(mesh));
			return mesh === undefined ? [] : { version, ...commit.get(mesh) };
		}),
	);
	const texts = await readObjects(projectFolder, [...new Set(changes.flatMap(({ before = [], after = [] }) => [before, after].flat()))]);
	const find = (text: string): PlainRecord | undefined => {
		const { materials = [], multiMaterials = [] } = parseRecord(text) ?? {};
		return [...materials, ...multiMaterials].find(({ uniqueId }) => uniqueId === versions[0]!.record.uniqueId); // there are two at least
	};
	const records = new Map([...texts].map(([id, text]) => [id, find(text)]));
	const steps = changes.map(({ version, before, after }) => ({
		version,
		before: records.get(before ?? ""),
		after: after ? records.get(after) : version.record, // not committed yet
	}));
	const edits = steps.filter(({ before, after }) => before && after && !isSame(before, after));
	const update = (copy: PlainRecord) =>
		edits.reduce((ours, { before, after }) => merge({ before, theirs: after, ours }).value as PlainRecord, copy); // of records it gives a record
	const { version: last = versions[0]! } = edits.at(-1) ?? steps.at(-1) ?? {};
	const record = update(last.record);
	return versions.every((version) => isSame(update(version.record), record)) ? { record } : { record, last };
}
