import type { PlainRecord } from "korvale";
import { listDataNames } from "../../kinds/files/merge/data-digests.ts";
import { isEdited, joinAncestors } from "../../kinds/files/merge/merge.ts";
import { findBelonging } from "../belonging-files.ts";
import { withoutMaterials } from "../save/others-versions.ts";
import { settingsName } from "../save/settings.ts";
import type { Sides, Tree } from "./conflicts.ts";
import type { SceneSides } from "./scenes.ts";

/** What becomes of the files of a scene, by their names in it. */
interface MergedScene {
	/** The ids of versions that count. Files without one go. */
	chosen: Map<string, string | undefined>;
	/** Files that both have changed, with the ids of their versions. */
	contested: Map<string, Required<Sides<string>>>;
	/** What one has removed and the other edited, with all that belongs to it. */
	kept: string[];
}

/** Gives null for what can't be read. */
type ReadRecords = (ids: string[]) => Promise<ReadonlyMap<string, PlainRecord | null>>;

export async function mergeScene({ before, ours, theirs, open }: SceneSides, read: ReadRecords): Promise<MergedScene> {
	if (!ours || !theirs) {
		// One has removed the scene, and the other has worked on it.
		return { chosen: new Map(ours ?? theirs), contested: new Map(), kept: [settingsName] };
	}
	const merged: MergedScene = { chosen: new Map(), contested: new Map(), kept: [] };
	const removed: string[] = [];
	for (const name of open) {
		const [own, other] = [ours.get(name), theirs.get(name)];
		const isFormer = (id?: string) => before.every((tree) => tree.get(name) === id);
		if (own === other || isFormer(own) || isFormer(other)) {
			merged.chosen.set(name, isFormer(own) ? other : own);
		} else if (own && other) {
			merged.contested.set(name, { before: before.flatMap((tree) => tree.get(name) ?? []), ours: own, theirs: other });
		} else {
			// Other objects may need the data. If none does, a save clears it away.
			merged.chosen.set(name, name.endsWith(".json") ? undefined : (own ?? other));
			removed.push(name);
		}
	}
	for (const [left, other] of [
		[ours, theirs],
		[theirs, ours],
	] as const) {
		for (const name of await findEdited(removed, before, left, other, read)) {
			merged.chosen.set(name, left.get(name));
			merged.kept.push(name);
		}
	}
	return merged;
}

/**
 * What `other` has removed stays if `left` has edited it, with the rest of its model, and their data. Its materials don't count: their
 * edits are also in the files of all other meshes that wear them.
 */
async function findEdited(open: string[], before: Tree[], left: Tree, other: Tree, read: ReadRecords): Promise<string[]> {
	const isRemoved = (name: string) => left.has(name) && !other.has(name) && before.some((tree) => tree.has(name));
	const inQuestion = new Set(open.filter(isRemoved));
	const removed = inQuestion.size > 0 ? [...left.keys()].filter((name) => name.endsWith(".json") && isRemoved(name)) : [];
	const records = await read([left, ...before].flatMap((tree) => removed.flatMap((name) => tree.get(name) ?? [])));
	const find = (tree: Tree, name: string) => records.get(tree.get(name) ?? "");
	const isEditedHere = (name: string) => {
		const record = find(left, name);
		if (!record) {
			return inQuestion.has(name); // nobody knows
		}
		const former = before.map((tree) => find(tree, name)).reduce(joinAncestors, undefined) as PlainRecord | undefined;
		const isItselfEdited = () => isEdited(withoutMaterials(former ?? {}), withoutMaterials(record));
		return listDataNames(record).some((data) => inQuestion.has(data)) || (inQuestion.has(name) && isItselfEdited());
	};
	const edited = new Set(removed.filter(isEditedHere));
	const readAll = (names: Iterable<string>) => [...names].map((name) => find(left, name) ?? null);
	const others = removed.filter((name) => !edited.has(name));
	const kept = [...edited, ...findBelonging(readAll(edited), new Map(others.map((name) => [name, find(left, name) ?? null])))];
	const data = readAll(kept).flatMap((record) => (record ? listDataNames(record) : []));
	return [...kept, ...new Set(data)].filter((name) => left.has(name));
}
