import { chooseFirstVersion, parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { isEdited, merge, nameValues } from "../../kinds/files/merge/merge.ts";
import { isRecord, toTextAsRead } from "../../kinds/files/unread-values.ts";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
import { decodeText, readFiles } from "../load/read-files.ts";
import { findMovesInGit } from "../moves/moves-in-git.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { replaceOthers } from "../replace-others.ts";
import { withoutMaterials } from "../save/others-versions.ts";
import { enumerate } from "../save/report-external-changes.ts";
import { chooseData } from "./choose-data.ts";
import { mayAskGit, runGit } from "./git.ts";

// Git merges files line by line. If two people have changed neighbouring lines, it writes both versions into the file, between
// conflict marks. Its index still has the two complete versions and their common ancestor. Here these are merged value by value,
// before anything reads the file.

/** Ids of the versions in git's object database. Missing if that side has removed the file. */
export interface Versions {
	before?: string;
	ours?: string;
	theirs?: string;
}

const sides = ["before", "ours", "theirs"] as const;

/** The output of git for all files could exceed the maximum length of a string. */
const filesAtOnce = 200;

/** Files whose format the editor knows. */
const isOwnFormat = (name: string): boolean =>
	findPackage(name) ? name.endsWith(".json") : isAsset(name, "project", "material", "nodeParticleSystemSet", "cinematic", "ragdoll", "gui");

/** The part of the name that stays the same when the folder is renamed. */
const getOwnName = (name: string): string => name.slice((findPackage(name) ?? paths.dirname(name)).length + 1);

/** File name in the project → its versions. */
async function listUnmerged(projectFolder: string): Promise<ReadonlyMap<string, Versions>> {
	const unmerged = new Map<string, Versions>();
	for (const entry of (await runGit(projectFolder, ["ls-files", "--unmerged", "-z"])).split("\0").filter(Boolean)) {
		const [facts = "", name = ""] = entry.split("\t");
		const [, id, stage] = facts.split(" ");
		unmerged.set(name, { ...unmerged.get(name), [sides[Number(stage) - 1]!]: id });
	}
	return joinRenamed(unmerged);
}

const isWhole = ({ ours, theirs }: Versions) => Boolean(ours && theirs);

/** If both sides have renamed a folder, the versions of a file have different names. This brings them together. */
function joinRenamed(unmerged: ReadonlyMap<string, Versions>): ReadonlyMap<string, Versions> {
	const joined = new Map<string, Versions>();
	for (const [name, versions] of unmerged) {
		const others = joined.get(getOwnName(name)) ?? {};
		// If two files have the same name, it isn't clear which versions belong together.
		const own = isWhole(versions) ? [] : Object.entries(versions).map(([side, id]) => [side, side in others ? "" : id]);
		joined.set(getOwnName(name), { ...others, ...Object.fromEntries(own) });
	}
	return new Map([...unmerged].map(([name, versions]) => [name, isWhole(versions) ? versions : joined.get(getOwnName(name))!])); // each was just set
}

async function readObjects(projectFolder: string, ids: string[]): Promise<Map<string, string>> {
	// Git prints sizes in bytes, which don't help to split a string. So a request for an object that doesn't exist marks the end
	// of each file.
	const end = crypto.randomUUID();
	const output = await runGit(projectFolder, ["cat-file", "--batch"], ids.map((id) => `${id}\n${end}\n`).join(""));
	const texts = output.split(`\n${end} missing\n`);
	return new Map(ids.map((id, index) => [id, texts[index]!.slice(texts[index]!.indexOf("\n") + 1)]));
}

const copies = ["materials", "multiMaterials"];

interface Merged {
	/** Null for an object that one has removed, when the other has only edited its material. */
	text: string | null;
	/** Paths of values that both sides have changed in different ways. */
	conflicts: string[][];
	/** The name for messages. */
	words: string;
}

/**
 * `texts`: the common ancestor, ours and theirs. `moves`: renamed assets, since their new paths don't count as edits of the
 * objects that use them.
 */
function mergeVersions(name: string, present: string, texts: (string | undefined)[], moves: MovedPath[]): Merged | null {
	const versions = texts.map((text) => text && parseJson(replaceMovedPaths(chooseFirstVersion(text), moves)));
	const [before, ours, theirs] = versions;
	const record = ours ?? theirs;
	if (!isRecord(record)) {
		return null;
	}
	const label = record.name ?? record.meshes?.[0]?.name;
	const words = typeof label === "string" ? `${label} (${name})` : name;
	if (!isRecord(ours) || !isRecord(theirs)) {
		const isOnlyPainted = isRecord(before) && isEdited(before, record) && !isEdited(withoutMaterials(before), withoutMaterials(record));
		return isOnlyPainted ? { text: null, conflicts: [], words } : null;
	}
	const { value, conflicts } = merge({ before, theirs, ours });
	const [, indent] = /^\{\r?\n([\t ]+)/.exec(present) ?? [];
	const text = toTextAsRead(value as PlainRecord, indent); // merging records gives a record
	return {
		text: withLineEndsOf(present, present.endsWith("\n") ? `${text}\n` : text),
		conflicts,
		words,
	};
}

interface OpenFile {
	name: string;
	text: string;
	versions: Versions;
}

/** Files with conflict marks, and those that one side has removed. Without marks, the user has resolved the conflict already. */
async function readOpen(projectFolder: string, unmerged: ReadonlyMap<string, Versions>): Promise<OpenFile[]> {
	const open: OpenFile[] = [];
	for await (const { name, content } of readFiles(projectFolder, [...unmerged.keys()].filter(isOwnFormat))) {
		const text = content instanceof Error ? "" : decodeText(content);
		const versions = unmerged.get(name)!; // as listed
		if (chooseFirstVersion(text) !== text || (text && !isWhole(versions))) {
			open.push({ name, text, versions });
		}
	}
	return open;
}

async function mergeFiles(
	projectFolder: string,
	unmerged: ReadonlyMap<string, Versions>,
	fail: (name: string, error: unknown) => void,
): Promise<Merged[]> {
	const open = await readOpen(projectFolder, unmerged);
	const moves = open.length > 0 ? await findMovesInGit(projectFolder).catch(() => []) : []; // a long history takes too long
	const done: Merged[] = [];
	for (let next = 0; next < open.length; next += filesAtOnce) {
		const some = open.slice(next, next + filesAtOnce);
		const texts = await readObjects(projectFolder, [...new Set(some.flatMap(({ versions }) => Object.values(versions).filter(Boolean)))]);
		for (const { name, text, versions } of some) {
			try {
				const ownTexts = sides.map((side) => texts.get(versions[side] ?? ""));
				const merged = mergeVersions(name, text, ownTexts, moves);
				if (merged) {
					merged.conflicts = await dropWorn(projectFolder, name, merged.conflicts);
					await putInPlace(paths.join(projectFolder, name), merged);
					done.push(merged);
				}
			} catch (error) {
				fail(name, error);
			}
		}
	}
	return done;
}

/**
 * Drops conflicts of materials that one side has edited and the other has removed from this mesh, if other meshes still use them:
 * the edit isn't lost.
 */
async function dropWorn(projectFolder: string, name: string, conflicts: string[][]): Promise<string[][]> {
	const isLost = async ([list = "", id, ...inside]: string[]) => {
		if (!copies.includes(list) || id === undefined || inside.length > 0) {
			return true;
		}
		const search = ["grep", "-l", "-z", "--fixed-strings", `"id": ${JSON.stringify(id)}`, "--", paths.dirname(name)];
		const found = await runGit(projectFolder, search).catch(() => ""); // it fails when there is none
		return found.split("\0").every((other) => !other || other === name);
	};
	const lost = await Promise.all(conflicts.map(isLost));
	return conflicts.filter((_, index) => lost[index]);
}

function putInPlace(path: string, { text, conflicts }: Merged): Promise<void> {
	if (text === null) {
		return files.remove(path);
	}
	return conflicts.length > 0 ? replaceOthers(path, text) : files.write(path, text);
}

type Log = Pick<Console, "log" | "warn">;

/** Reads a file of the project. If it has conflict marks, they are resolved first. */
export async function readMerged(path: string, projectFolder: string, log: Log = console): Promise<string> {
	const text = await files.readText(path);
	if (chooseFirstVersion(text) === text) {
		return text;
	}
	await mergeConflicts(projectFolder, log);
	return files.readText(path);
}

/**
 * Resolves merge conflicts in the project's files. Without git, or in a project that the user doesn't trust, they stay, and the
 * first version is read.
 */
export async function mergeConflicts(projectFolder: string, console: Log): Promise<void> {
	if (!(await mayAskGit(projectFolder))) {
		return;
	}
	try {
		const unmerged = await listUnmerged(projectFolder);
		if (unmerged.size === 0) {
			return;
		}
		const merged = await mergeFiles(projectFolder, unmerged, (name, error) =>
			console.warn(`Git could not merge "${name}", and it can't be done here: ${reasonOf(error)}`),
		);
		const contested = merged.filter(({ conflicts }) => conflicts.length > 0);
		if (merged.length > contested.length) {
			console.log(`Merged what git could not: ${enumerate(merged.filter(({ conflicts }) => conflicts.length === 0))}`);
		}
		if (contested.length > 0) {
			const list = enumerate(contested.map(({ words, conflicts }) => ({ words: `${words}: ${nameValues(conflicts)}` })));
			console.warn(
				`Two people have changed the same, and git could not merge it. The first version stays, and files with both are in the trash. ${list}`,
			);
			toast.warning("Two people have changed the same. See the console.", { description: list });
		}
		await chooseData(projectFolder, unmerged);
	} catch (error) {
		console.warn(`What git could not merge stays as it is: ${reasonOf(error)}`);
	}
}
