import type { PlainRecord } from "korvale";
import { listDataNames } from "../../kinds/files/merge/data-digests.ts";
import { isEdited, joinAncestors } from "../../kinds/files/merge/merge.ts";
import { findBelonging } from "../belonging-files.ts";
import { withoutMaterials } from "../save/others-versions.ts";
import { settingsName } from "../save/settings.ts";
import type { Sides, Tree } from "./conflicts.ts";
import type { SceneSides } from "./scenes.ts";

/** What becomes of a file: the version with this id, a merge of both, or nothing. */
export type Result = string | Required<Sides<string>> | undefined;

/** Gives null for what can't be read. */
type ReadRecords = (ids: string[]) => Promise<ReadonlyMap<string, PlainRecord | null>>;

/** `results` by the names of files in the scene. `kept` is what one has removed and the other edited, with all that belongs to it. */
export async function mergeScene({ before, ours = new Map(), theirs = new Map() }: SceneSides, read: ReadRecords) {
	const results = new Map<string, Result>();
	const removed = new Set<string>();
	for (const name of new Set([...before, ours, theirs].flatMap((tree) => [...tree.keys()]))) {
		const [own, other] = [ours.get(name), theirs.get(name)];
		const isFormer = (id?: string) => before.every((tree) => tree.get(name) === id);
		if (own === other || isFormer(own) || isFormer(other)) {
			results.set(name, isFormer(own) ? other : own);
		} else if (own && other) {
			results.set(name, { before: before.flatMap((tree) => tree.get(name) ?? []), ours: own, theirs: other });
		} else {
			// Other objects may need the data. If none does, a save clears it away.
			results.set(name, name.endsWith(".json") ? undefined : (own ?? other));
			removed.add(name);
		}
	}
	if (removed.size > 0 && (ours.size === 0 || theirs.size === 0)) {
		// One has removed the scene, and the other has worked on it.
		return { results: new Map([...ours, ...theirs]), kept: [settingsName] };
	}
	const isRemovedByOne = (name: string) => ours.has(name) !== theirs.has(name) && before.some((tree) => tree.has(name));
	const left = new Map([...ours, ...theirs].filter(([name]) => isRemovedByOne(name)));
	const kept = removed.size > 0 ? await findKept(removed, before, left, read) : [];
	return { results: new Map([...results, ...kept.map((name) => [name, left.get(name)] as const)]), kept };
}

/**
 * What one has removed stays if the other has edited it, with the rest of its model, and their data. Its materials don't count: their
 * edits are also in the files of all other meshes that wear them. `left` is all that only one side still has, and `removed` what that has
 * changed.
 */
async function findKept(removed: ReadonlySet<string>, before: Tree[], left: Tree, read: ReadRecords): Promise<string[]> {
	const names = [...left.keys()].filter((name) => name.endsWith(".json"));
	const records = await read([left, ...before].flatMap((tree) => names.flatMap((name) => tree.get(name) ?? [])));
	const find = (tree: Tree, name: string) => records.get(tree.get(name) ?? "");
	const present = new Map(names.map((name) => [name, find(left, name) ?? null]));
	const hasEdits = (name: string) => {
		const record = present.get(name);
		const former = before.map((tree) => find(tree, name)).reduce(joinAncestors, undefined) as PlainRecord | undefined;
		return !record || isEdited(withoutMaterials(former ?? {}), withoutMaterials(record)); // of what can't be read nobody knows
	};
	const listData = (name: string) => listDataNames(present.get(name) ?? {});
	const edited = names.filter((name) => (removed.has(name) && hasEdits(name)) || listData(name).some((data) => removed.has(data)));
	const editedRecords = edited.map((name) => present.get(name) ?? null);
	const kept = [...edited, ...findBelonging(editedRecords, present)];
	return [...new Set([...kept, ...kept.flatMap(listData)])].filter((name) => left.has(name));
}
