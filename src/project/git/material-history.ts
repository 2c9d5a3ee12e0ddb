import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isSame, merge } from "../../kinds/files/merge/merge.ts";
import { getMaterials } from "../../kinds/files/records.ts";
import type { MaterialVersion } from "../../kinds/files/scene-file-kind.ts";
import { parseRecord } from "../load/read-files.ts";
import { listFormerPaths } from "../moves/moves-in-git.ts";
import { diffFiles, readObjects, runGit } from "./git.ts";

// The file of each mesh has a copy of its material, and whoever edits a material changes it in all files that have it. After a merge by
// git, copies may differ all the same: one side has changed the material while the other gave it to more meshes, or git has mixed it with
// the former material of such a mesh. So a copy in a file that only now got the material tells of no edit, as long as another file has
// kept it. It gets all changes that commits have made to the others, both when a scene is opened and when it is saved.

/** The file of a mesh before and after a commit, by ids in git's object database. */
interface FileChange {
	before?: string;
	after?: string;
}

/** What a commit has changed, by the ids of meshes. */
type Commit = Map<string, FileChange>;

/** How the meshes of a scene came to be what they are. The last entry is what nobody has committed yet. */
async function readMeshHistory(projectFolder: string, scene: string): Promise<Commit[]> {
	const folders = [scene, ...listFormerPaths(scene)].map((path) => `${path}/meshes`);
	const read = (...args: string[]) => runGit(projectFolder, [...args, "--", ...folders]);
	const format = ["--raw", "--no-abbrev", "--no-renames", "--relative"];
	// Merges count with all that they have brought.
	const log = await read("log", "-200", "--first-parent", "-m", "--reverse", "--format=tformat:commit", ...format);
	const created = (await read("ls-files", "--others")).replace(/^(?=.)/gm, ":0 0 0 0 A\t"); // `git diff` leaves them out
	const uncommitted = await diffFiles(projectFolder, ["HEAD", ...format, "--", ...folders]);
	return [...log.split("commit\n"), uncommitted + created].map((lines) => {
		const commit: Commit = new Map();
		for (const [, before, after, path] of lines.matchAll(/^:\d+ \d+ (\w+) (\w+) \w+\t(.+)$/gm)) {
			const mesh = paths.basename(path!, ".json");
			// A renamed scene has lost the file in one folder, and got it in another.
			commit.set(mesh, { ...commit.get(mesh), ...(/[^0]/.test(before!) && { before }), ...(/[^0]/.test(after!) && { after }) });
		}
		return commit;
	});
}

interface Change {
	version: MaterialVersion;
	/** The place of the commit in the history. */
	commit: number;
	added: string[];
	/** Of its other meshes. */
	files: (FileChange & { mesh: string })[];
}

const listChanges = (history: Commit[], versions: MaterialVersion[]): Change[] =>
	history.flatMap((changed, commit) =>
		versions.flatMap((version) => {
			const meshes = version.meshes.filter((mesh) => changed.has(mesh));
			const files = meshes.map((mesh) => ({ ...changed.get(mesh), mesh }));
			const added = files.flatMap(({ before, mesh }) => (before ? [] : mesh));
			return meshes.length > 0 ? { version, commit, added, files: files.filter(({ before }) => before) } : [];
		}),
	);

type FindMaterial = (file?: string) => PlainRecord | undefined;

/**
 * A commit changes a material in the same way in all files that are up to date. So one tells of it, but not that of a mesh which got the
 * material with this commit, or later.
 */
const findWearer = ({ files }: Change, find: FindMaterial): FileChange | undefined =>
	files.find(({ before, after }) => find(before) && (!after || find(after)));

/** All versions but those whose files all got the material in place of another one, and later than others did. */
function listKept(versions: MaterialVersion[], changes: Change[], find: FindMaterial): MaterialVersion[] {
	const given = new Map<string, number>();
	for (const { commit, files } of changes.filter((change) => !findWearer(change, find))) {
		for (const { mesh } of files.filter(({ after }) => !after || find(after))) {
			given.set(mesh, commit);
		}
	}
	// Of one commit, which may be a merge, new meshes count first.
	const added = new Map(changes.flatMap(({ commit, added }) => added.map((mesh) => [mesh, commit - 0.5])));
	const getDate = (mesh: string) => given.get(mesh) ?? added.get(mesh) ?? -1;
	const first = Math.min(...versions.flatMap(({ meshes }) => meshes.map(getDate)));
	return versions.filter(({ meshes }) => meshes.some((mesh) => !given.has(mesh) || getDate(mesh) === first));
}

/** `last` is the version that was changed last. It is given, and counts, if they contradict each other. */
function mergeVersions(versions: MaterialVersion[], changes: Change[], find: FindMaterial) {
	const kept = listKept(versions, changes, find);
	const steps = changes
		.filter(({ version }) => kept.includes(version))
		.map((change) => {
			const { before, after } = findWearer(change, find) ?? {};
			const { version } = change;
			return { version, before: find(before), after: after ? find(after) : version.record }; // not committed yet
		});
	const edits = steps.filter(({ before, after }) => before && after && !isSame(before, after));
	const update = (copy: PlainRecord) =>
		edits.reduce((ours, { before, after }) => merge({ before, theirs: after, ours }).value as PlainRecord, copy); // of records it gives a record
	const { version: last = kept[0]! } = edits.at(-1) ?? steps.at(-1) ?? {};
	const record = update(last.record);
	return versions.every((version) => isSame(update(version.record), record)) ? { record } : { record, last };
}

/** Merges the versions that the files of a scene (its path in the project) have of some materials. */
export async function mergeMaterials(projectFolder: string, scene: string, materials: MaterialVersion[][]) {
	const history = await readMeshHistory(projectFolder, scene);
	const files = new Map<string, PlainRecord[]>();
	const read = async (changes: FileChange[]) => {
		const ids = changes.flatMap(({ before, after }) => [before, after].filter((id) => id !== undefined));
		for (const [id, found] of await readObjects(projectFolder, ids, (text) => getMaterials(parseRecord(text)))) {
			files.set(id, found);
		}
	};
	const open = materials.map((versions) => {
		const [{ record }] = versions as [MaterialVersion]; // there are two at least
		const find: FindMaterial = (id = "") => files.get(id)?.find(({ uniqueId }) => uniqueId === record.uniqueId);
		return { versions, changes: listChanges(history, versions), find };
	});
	// Mostly, the first file tells what a commit has done to a material that thousands may wear.
	await read(open.flatMap(({ changes }) => changes.flatMap(({ files }) => files.slice(0, 1))));
	const untold = open.flatMap(({ changes, find }) => changes.filter((change) => !findWearer(change, find)));
	await read(untold.flatMap(({ files }) => files.slice(1)));
	return open.map(({ versions, changes, find }) => mergeVersions(versions, changes, find));
}
