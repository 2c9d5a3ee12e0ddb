import type { PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { findBelonging } from "../belonging-files.ts";
import { parseRecord, readFiles } from "../load/read-files.ts";
import type { FileNews } from "../report-external-changes.ts";
import { readObjects, runGit } from "./git.ts";
import type { Unmerged } from "./merge-conflicts.ts";

/**
 * If one side has removed a model and the other has edited one of its parts, git leaves only that part. This brings back the others,
 * unless the part is `completed` already.
 */
export async function keepModels(projectFolder: string, { versions, movedCommit }: Unmerged, completed: Set<string>): Promise<FileNews[]> {
	const left: string[] = [];
	for (const [name, { ours, theirs }] of versions) {
		const isObject = name.endsWith(".json") && isAsset(findPackage(name) ?? "", "scene");
		if (isObject && !(ours && theirs) && !completed.has(name)) {
			left.push(name);
		}
	}
	const kept = new Map<string, PlainRecord>();
	for await (const { name, content } of readFiles(projectFolder, left)) {
		const record = parseRecord(content);
		record && kept.set(name, record);
	}
	const restored: string[] = [];
	const places = new Set(left.map((name) => `${findPackage(name)}/*.json`));
	for (const commit of kept.size > 0 ? ["HEAD", movedCommit ?? "MERGE_HEAD", "CHERRY_PICK_HEAD"] : []) {
		const options = ["--raw", "--no-abbrev", "--no-renames", "--diff-filter=D", "--relative", "-z", commit];
		const removed = await runGit(projectFolder, ["diff", ...options, "--", ...places]).catch(() => ""); // there is no such commit
		const ids = new Map([...removed.matchAll(/ (\w+) \w+ D\0([^\0]+)/g)].map(([, id, name]) => [name!, id!]));
		const texts = await readObjects(projectFolder, [...ids.values()]);
		const names = findBelonging([...kept.values()], new Map([...ids].map(([name, id]) => [name, parseRecord(texts.get(id) ?? "")])));
		if (names.length > 0) {
			await runGit(projectFolder, ["restore", "--worktree", `--source=${commit}`, "--", ...names]);
			restored.push(...names);
		}
	}
	for (const name of left) {
		completed.add(name);
	}
	return restored.length > 0 ? [...kept.keys(), ...restored].map((name) => ({ kind: "kept", name })) : [];
}
