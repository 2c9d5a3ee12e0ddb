import { paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findPackage } from "../../assets/index.ts";
import { findBelonging } from "../belonging-files.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import { findMovesInGit } from "../moves/moves-in-git.ts";
import type { FileNews } from "../report-external-changes.ts";
import { settingsName } from "../save/settings.ts";
import { listObjects } from "../scene-folder.ts";
import { readObjects, runGit, toObjectFiles } from "./git.ts";
import type { Unmerged } from "./unmerged.ts";

const isSettings = (name: string) => paths.basename(name) === settingsName;

/** Of files in scenes (`removed`), those that are there under the new names of their scenes. */
async function findRenamed(projectFolder: string, removed: string[]): Promise<string[]> {
	const scenes = new Set(removed.filter(isSettings).map(paths.dirname));
	const moves = scenes.size > 0 ? await findMovesInGit(projectFolder) : [];
	const renamed = moves
		.filter(([oldPath]) => scenes.has(oldPath))
		.map(async ([oldPath, newPath]) => (await listObjects(paths.join(projectFolder, newPath))).map((name) => `${oldPath}/${name}`));
	return (await Promise.all(renamed)).flat();
}

/**
 * If one side has removed what the other has edited, git leaves only the edited files (`left`). This brings back the rest of their
 * models, and of scenes that were removed as a whole. Where the edit didn't count, the file is gone by now, and nothing comes back.
 */
export async function keepEdited(projectFolder: string, left: string[], { movedCommit }: Unmerged): Promise<FileNews[]> {
	const kept = new Map<string, PlainRecord>();
	for await (const { name, content } of readFiles(projectFolder, left)) {
		const record = parseRecord(content);
		record && kept.set(name, record);
	}
	const restored: string[] = [];
	const places = new Set([...kept.keys()].flatMap((name) => findPackage(name) ?? []).map(toObjectFiles));
	for (const commit of places.size > 0 ? ["HEAD", movedCommit ?? "MERGE_HEAD", "CHERRY_PICK_HEAD"] : []) {
		const options = ["--raw", "--no-abbrev", "--no-renames", "--diff-filter=D", "--relative", "-z", commit];
		const removed = await runGit(projectFolder, ["diff", ...options, "--", ...places]).catch(() => ""); // there is no such commit
		const ids = new Map([...removed.matchAll(/ (\w+) \w+ D\0([^\0]+)/g)].map(([, id, name]) => [name!, id!]));
		// Git counts as removed what its index lacks.
		for (const name of [...kept.keys(), ...(await findRenamed(projectFolder, [...ids.keys()]))]) {
			ids.delete(name);
		}
		const texts = await readObjects(projectFolder, [...ids.values()]);
		const belonging = findBelonging([...kept.values()], new Map([...ids].map(([name, id]) => [name, parseRecord(texts.get(id) ?? "")])));
		const scenes = new Set([...ids.keys()].filter(isSettings).map(paths.dirname));
		const names = [...ids.keys()].filter((name) => scenes.has(findPackage(name)!) || belonging.includes(name)); // all lie in scenes
		if (names.length > 0) {
			await runGit(projectFolder, ["restore", "--worktree", `--source=${commit}`, "--", ...names]);
			restored.push(...names);
		}
	}
	const all = [...kept.keys(), ...restored];
	const scenes = new Set(all.filter(isSettings).map(paths.dirname));
	return all.filter((name) => isSettings(name) || !scenes.has(findPackage(name)!)).map((name) => ({ kind: "kept", name }));
}
