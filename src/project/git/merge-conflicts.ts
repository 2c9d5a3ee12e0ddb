import { chooseFirstVersion, parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { merge, nameValues } from "../../kinds/files/merge/merge.ts";
import { isRecord, toTextAsRead } from "../../kinds/files/unread-values.ts";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
import { decodeText, readFiles } from "../load/read-files.ts";
import { findMovesInGit } from "../moves/moves-in-git.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { replaceOthers } from "../replace-others.ts";
import { enumerate } from "../save/report-external-changes.ts";
import { chooseData } from "./choose-data.ts";
import { mayAskGit, runGit } from "./git.ts";

// Git merges line by line. Where two people have changed neighbouring lines, it leaves both versions in the file, between marks, and keeps
// them whole in its index, with the one that both had begun with. Here they are merged value by value, before anything reads the file.

/** Names of objects in git's store. A side that has removed the file has none. */
export interface Versions {
	before?: string;
	ours?: string;
	theirs?: string;
}

const sides = ["before", "ours", "theirs"] as const;

/** All at once could be more than a text can hold. */
const filesAtOnce = 200;

/** Of these, the editor knows what their values mean. */
const isOwnFormat = (name: string): boolean =>
	findPackage(name) ? name.endsWith(".json") : isAsset(name, "project", "material", "nodeParticleSystemSet", "cinematic", "ragdoll", "gui");

/** When both have renamed its folder, a file still has this name. */
const getOwnName = (name: string): string => name.slice((findPackage(name) ?? paths.dirname(name)).length + 1);

/** By name in the project. */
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

/** After two renames, each version of a file lies under another name. */
function joinRenamed(unmerged: ReadonlyMap<string, Versions>): ReadonlyMap<string, Versions> {
	const joined = new Map<string, Versions>();
	for (const [name, versions] of unmerged) {
		const others = joined.get(getOwnName(name)) ?? {};
		// Where two files have the same one, nobody can tell.
		const own = isWhole(versions) ? [] : Object.entries(versions).map(([side, id]) => [side, side in others ? "" : id]);
		joined.set(getOwnName(name), { ...others, ...Object.fromEntries(own) });
	}
	return new Map([...unmerged].map(([name, versions]) => [name, isWhole(versions) ? versions : joined.get(getOwnName(name))!])); // each was just set
}

async function readObjects(projectFolder: string, ids: string[]): Promise<Map<string, string>> {
	// Git tells sizes in bytes. Asking for something that doesn't exist marks the end of each text instead.
	const end = crypto.randomUUID();
	const output = await runGit(projectFolder, ["cat-file", "--batch"], ids.map((id) => `${id}\n${end}\n`).join(""));
	const texts = output.split(`\n${end} missing\n`);
	return new Map(ids.map((id, index) => [id, texts[index]!.slice(texts[index]!.indexOf("\n") + 1)]));
}

interface Merged {
	text: string;
	/** Names of values that both have changed differently. */
	conflicts: string;
	/** What messages call it. */
	words: string;
}

/** Null where git doesn't have both. `moves`: a renamed texture is no edit of the objects that show it. */
function mergeVersions(name: string, marked: string, texts: (string | undefined)[], moves: MovedPath[]): Merged | null {
	const versions = texts.map((text) => text && parseJson(replaceMovedPaths(chooseFirstVersion(text), moves)));
	const [before, ours, theirs] = versions;
	if (!isRecord(ours) || !isRecord(theirs)) {
		return null;
	}
	const { value, conflicts } = merge({ before, theirs, ours });
	const record = value as PlainRecord; // merging records gives a record
	const [, indent] = /^\{\r?\n([\t ]+)/.exec(marked) ?? [];
	const label = record.name ?? record.meshes?.[0]?.name;
	return {
		text: withLineEndsOf(marked, toTextAsRead(record, indent) + (marked.endsWith("\n") ? "\n" : "")),
		conflicts: nameValues(conflicts),
		words: typeof label === "string" ? `${label} (${name})` : name,
	};
}

/** Files whose marks somebody has already taken out stay as they are. */
async function findMarked(projectFolder: string, names: string[]): Promise<{ name: string; text: string }[]> {
	const marked: { name: string; text: string }[] = [];
	for await (const { name, content } of readFiles(projectFolder, names)) {
		const text = content instanceof Error ? "" : decodeText(content);
		if (chooseFirstVersion(text) !== text) {
			marked.push({ name, text });
		}
	}
	return marked;
}

async function mergeFiles(
	projectFolder: string,
	unmerged: ReadonlyMap<string, Versions>,
	fail: (name: string, error: unknown) => void,
): Promise<Merged[]> {
	const marked = await findMarked(projectFolder, [...unmerged.keys()].filter(isOwnFormat));
	const moves = marked.length > 0 ? await findMovesInGit(projectFolder).catch(() => []) : []; // a long history takes too long
	const done: Merged[] = [];
	for (let next = 0; next < marked.length; next += filesAtOnce) {
		const some = marked.slice(next, next + filesAtOnce).map((file) => ({ ...file, versions: unmerged.get(file.name)! })); // as listed
		const texts = await readObjects(projectFolder, [...new Set(some.flatMap(({ versions }) => Object.values(versions).filter(Boolean)))]);
		for (const { name, text, versions } of some) {
			const path = paths.join(projectFolder, name);
			try {
				const merged = mergeVersions(
					name,
					text,
					sides.map((side) => texts.get(versions[side] ?? "")),
					moves,
				);
				if (merged) {
					await (merged.conflicts ? replaceOthers(path, merged.text) : files.write(path, merged.text));
					done.push(merged);
				}
			} catch (error) {
				fail(name, error);
			}
		}
	}
	return done;
}

type Log = Pick<Console, "log" | "warn">;

/** The text of a file of the project. If git could not merge it, that is done now. */
export async function readMerged(path: string, projectFolder: string, log: Log = console): Promise<string> {
	const text = await files.readText(path);
	if (chooseFirstVersion(text) === text) {
		return text;
	}
	await mergeConflicts(projectFolder, log);
	return files.readText(path);
}

/** Merges what git could not. Without git, or in a project that the user doesn't trust, readers take the first version. */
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
		const contested = merged.filter(({ conflicts }) => conflicts);
		if (merged.length > contested.length) {
			console.log(`Merged what git could not: ${enumerate(merged.filter(({ conflicts }) => !conflicts))}`);
		}
		if (contested.length > 0) {
			const list = enumerate(contested.map(({ words, conflicts }) => ({ words: `${words}: ${conflicts}` })));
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
