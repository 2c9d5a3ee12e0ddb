import type { PlainRecord } from "korvale";
import { findPackage } from "../../assets/index.ts";
import { parseRecord } from "../load/read-files.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import type { Conflicts } from "./conflicts.ts";
import { readObjects } from "./git.ts";
import { mergeScene, type Outcome } from "./merge-scene.ts";
import { findScenes, type SceneSides } from "./scenes.ts";

export interface Plan extends Outcome {
	/** What renamed scenes were called before. */
	formerScenes: string[];
}

/** Decides what becomes of `open` files, which git could not merge. New paths of `moves` don't count as edits. */
export async function planMerge(projectFolder: string, conflicts: Conflicts, open: string[], moves: MovedPath[]): Promise<Plan> {
	const { unmerged, committed } = conflicts;
	const assets = open.filter((name) => !findPackage(name));
	const plan: Plan = { ...planAssets(assets, conflicts), formerScenes: [] };
	const readRecords = async (ids: string[]) => {
		const texts = await readObjects(projectFolder, ids);
		const records = [...texts].map(([id, text]) => [id, parseRecord(replaceMovedPaths(text, moves))] as const);
		return new Map(records.filter((entry): entry is [string, PlainRecord] => entry[1] !== null));
	};
	for (const scene of findScenes(open, committed)) {
		const own = open.filter((name) => scene.names.includes(findPackage(name)!));
		const former = scene.names.filter((name) => !scene.targets.includes(name));
		plan.formerScenes.push(...former);
		for (const name of own.filter((name) => former.includes(findPackage(name)!))) {
			plan.chosen.set(name, undefined);
		}
		const { chosen, contested, kept } = await mergeScene(scene, listObjects(scene, own, unmerged), readRecords);
		for (const target of scene.targets) {
			for (const [name, id] of chosen) {
				plan.chosen.set(`${target}/${name}`, id);
			}
			for (const [name, versions] of contested) {
				plan.contested.set(`${target}/${name}`, versions);
			}
			plan.kept.push(...kept.map((name) => `${target}/${name}`));
		}
	}
	return plan;
}

/** Where one has replaced an object by another, git may take both for one. Then only the content tells whose versions it could not merge. */
function listObjects({ before, ours, theirs }: SceneSides, open: string[], unmerged: Conflicts["unmerged"]): Set<string> {
	const ids = new Set(open.map((name) => unmerged.get(name)!).flatMap((versions) => [...versions.before, versions.ours, versions.theirs]));
	const committed = [...before, ours, theirs].flatMap((tree) => [...(tree ?? [])]);
	const found = committed.flatMap(([name, id]) => (ids.has(id) ? name : []));
	return new Set([...open.map((name) => name.slice(findPackage(name)!.length + 1)), ...found]);
}

/** Of files outside scenes, git's index has the versions. */
function planAssets(names: string[], { unmerged, committed }: Conflicts): Outcome {
	const plan: Outcome = { chosen: new Map(), contested: new Map(), kept: [] };
	for (const name of names) {
		const { before, ours, theirs } = unmerged.get(name)!; // it was listed there
		if (ours && theirs) {
			plan.contested.set(name, { before, ours, theirs });
			continue;
		}
		// Where both have renamed a file, git mixes their versions.
		const id = committed.ours.get(name) ?? committed.theirs.get(name) ?? ours ?? theirs;
		plan.chosen.set(name, id);
		id && before.length > 0 && plan.kept.push(name);
	}
	return plan;
}
