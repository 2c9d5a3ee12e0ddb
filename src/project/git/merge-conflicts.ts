import { chooseFirstVersion, chooseLastVersion, parseJson } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findPackage, isAsset } from "../../assets/index.ts";
import { listDataNames } from "../../kinds/files/merge/data-digests.ts";
import { isEdited, joinAncestors, merge, nameValues, type Versions } from "../../kinds/files/merge/merge.ts";
import { isRecord, toTextAsRead } from "../../kinds/files/unread-values.ts";
import { consolePanel } from "../../tools/console-lines.ts";
import { withLineEndsOf } from "../../tools/line-ends.ts";
import { ifMissing, reasonOf } from "../../tools/reason.ts";
import { decodeText, readFiles } from "../load/read-files.ts";
import { findMovesInGit } from "../moves/moves-in-git.ts";
import { type MovedPath, replaceMovedPaths } from "../moves/rewrite/replace-paths.ts";
import { replaceOthers } from "../replace-others.ts";
import { describeNews, type FileNews, reportNews } from "../report-external-changes.ts";
import { withoutMaterials } from "../save/others-versions.ts";
import { chooseData } from "./choose-data.ts";
import { readObjects, runGit } from "./git.ts";
import { keepEdited } from "./keep-edited.ts";

// Git merges files line by line. If two people have changed neighbouring lines, it writes both versions into the file, between
// conflict marks. Its index still has the two complete versions and their common ancestor. Here these are merged value by value,
// before anything reads the file.

const sides = ["before", "ours", "theirs"] as const;

/** The versions of a file, by their ids in git's object database. Missing if that side has removed the file. */
export type ObjectIds = Partial<Record<(typeof sides)[number], string>>;

/** The output of git for all files could exceed the maximum length of a string. */
const filesAtOnce = 200;

/** Files whose format the editor knows. */
const isOwnFormat = (name: string): boolean =>
	findPackage(name) ? name.endsWith(".json") : isAsset(name, "project", "material", "nodeParticleSystemSet", "cinematic", "ragdoll", "gui");

/** The part of the name that stays the same when the folder is renamed. */
const getOwnName = (name: string): string => name.slice((findPackage(name) ?? paths.dirname(name)).length + 1);

export interface Unmerged {
	/** By the names of files in the project. */
	versions: ReadonlyMap<string, ObjectIds>;
	/** After `git pull --rebase` and `git stash pop`: the user's own work, which git takes for the other side's. */
	movedCommit?: string;
}

async function listUnmerged(projectFolder: string): Promise<Unmerged> {
	const entries = (await runGit(projectFolder, ["ls-files", "--unmerged", "-z"])).split("\0").filter(Boolean);
	const movedCommit = await findMovedCommit(projectFolder, entries);
	const stages = movedCommit ? (["before", "theirs", "ours"] as const) : sides;
	const versions = new Map<string, ObjectIds>();
	for (const entry of entries) {
		const [facts = "", name = ""] = entry.split("\t");
		const [, id, stage] = facts.split(" ");
		versions.set(name, { ...versions.get(name), [stages[Number(stage) - 1]!]: id });
	}
	return { versions: joinRenamed(versions), movedCommit };
}

/** The commit or stash of the user's that has made one of git's third versions. */
async function findMovedCommit(projectFolder: string, entries: string[]): Promise<string | undefined> {
	const thirds = entries.flatMap((entry) => /^\d+ (\w+) 3\t/.exec(entry)?.[1] ?? []);
	for (const commit of thirds.length > 0 ? ["REBASE_HEAD", "refs/stash"] : []) {
		const changes = await runGit(projectFolder, ["diff-tree", "-r", `${commit}^`, commit]).catch(() => ""); // there is none
		if (thirds.some((id) => changes.includes(id))) {
			return commit;
		}
	}
	return undefined;
}

const isWhole = ({ ours, theirs }: ObjectIds) => Boolean(ours && theirs);

/** If both sides have renamed a folder, the versions of a file have different names. This brings them together. */
function joinRenamed(unmerged: ReadonlyMap<string, ObjectIds>): ReadonlyMap<string, ObjectIds> {
	const joined = new Map<string, ObjectIds>();
	for (const [name, ids] of [...unmerged].filter(([, ids]) => !isWhole(ids))) {
		const known = joined.get(getOwnName(name)) ?? {};
		joined.set(getOwnName(name), known);
		for (const side of sides.filter((side) => side in ids)) {
			// If two files have the same name, it isn't clear which versions belong together.
			known[side] = side in known ? "" : ids[side]!;
		}
	}
	return new Map([...unmerged].map(([name, ids]) => [name, isWhole(ids) ? ids : joined.get(getOwnName(name))!])); // each was just set
}

/** The texts of files with conflict marks, and of those that one side has removed. The user has resolved the other conflicts already. */
async function readOpen(projectFolder: string, unmerged: ReadonlyMap<string, ObjectIds>): Promise<[name: string, text: string][]> {
	const open: [string, string][] = [];
	for await (const { name, content } of readFiles(projectFolder, [...unmerged.keys()].filter(isOwnFormat))) {
		const text = content instanceof Error ? "" : decodeText(content);
		if (chooseFirstVersion(text) !== text || (text && !isWhole(unmerged.get(name)!))) {
			open.push([name, text]);
		}
	}
	return open;
}

async function mergeFiles(projectFolder: string, unmerged: ReadonlyMap<string, ObjectIds>, console: Log): Promise<FileNews[]> {
	const open = await readOpen(projectFolder, unmerged);
	// Renamed assets: their new paths don't count as edits of the objects that use them.
	const moves = open.length > 0 ? await findMovesInGit(projectFolder).catch(() => []) : []; // a long history takes too long
	const done: FileNews[] = [];
	for (let next = 0; next < open.length; next += filesAtOnce) {
		const batch = open.slice(next, next + filesAtOnce);
		const wanted = batch.flatMap(([name]) => Object.values(unmerged.get(name)!).filter(Boolean));
		const texts = await readObjects(projectFolder, wanted);
		for (const [name, present] of batch) {
			const ids = unmerged.get(name)!; // it was listed there
			const parse = (id = "", choose = chooseFirstVersion) => {
				const text = texts.get(id);
				return text && parseJson(replaceMovedPaths(choose(text), moves));
			};
			try {
				const before = joinAncestors(parse(ids.before), parse(ids.before, chooseLastVersion));
				const versions: Versions = { before, ours: parse(ids.ours), theirs: parse(ids.theirs) };
				const renamed = before && !isWhole(ids) ? await readInRenamedScene(projectFolder, name, moves) : null;
				if (renamed) {
					const present = parseJson(replaceMovedPaths(chooseFirstVersion(renamed.text), moves));
					const all = { before, ours: versions.ours ?? present, theirs: versions.theirs ?? present };
					done.push(...(await mergeFile(projectFolder, renamed.name, renamed.text, all)));
					await files.remove(paths.join(projectFolder, name));
					continue;
				}
				const news =
					isRecord(versions.ours) && isRecord(versions.theirs)
						? await mergeFile(projectFolder, name, withLineEndsOf(present, texts.get(ids.ours!)!), versions)
						: await removeUnedited(projectFolder, name, unmerged, versions);
				done.push(...news);
			} catch (error) {
				console.warn(`Git could not merge "${name}", and it can't be done here: ${reasonOf(error)}`);
			}
		}
	}
	return done;
}

/**
 * If one has renamed the scene and changed most of an object, git takes its file for a new one, and leaves the version of the other
 * in the old folder. Null if the renamed scene doesn't have this object.
 */
async function readInRenamedScene(projectFolder: string, name: string, moves: MovedPath[]): Promise<{ name: string; text: string } | null> {
	const scene = findPackage(name);
	const move = moves.find(([oldPath]) => oldPath === scene);
	const newName = move && `${move[1]}${name.slice(move[0].length)}`;
	const text = newName && (await files.readText(paths.join(projectFolder, newName)).catch(ifMissing("")));
	return text ? { name: newName, text } : null;
}

/**
 * An object that one has removed stays away if the other has only edited its material, or renamed the scene. If one has removed the
 * scene itself, all objects stay.
 */
async function removeUnedited(
	projectFolder: string,
	name: string,
	unmerged: ReadonlyMap<string, ObjectIds>,
	{ before, ours, theirs }: Versions,
): Promise<FileNews[]> {
	const scene = findPackage(name);
	const settings = unmerged.get(`${scene}/config.json`);
	const left = ours ?? theirs;
	const isUnedited = isRecord(before) && isRecord(left) && !isEdited(withoutMaterials(before), withoutMaterials(left));
	if (!scene || !isUnedited || (settings && !isWhole(settings))) {
		return [];
	}
	const data = listDataNames(left).map((data) => `${scene}/${data}`);
	for (const removed of [name, ...data.filter((data) => unmerged.has(data))]) {
		await files.remove(paths.join(projectFolder, removed)).catch(ifMissing(undefined));
	}
	return [{ kind: "merged", name }];
}

/** Replaces a file by what its versions give, written like `former`. */
async function mergeFile(projectFolder: string, name: string, former: string, versions: Versions): Promise<FileNews[]> {
	const path = paths.join(projectFolder, name);
	const merged = merge(versions);
	const areKeptElsewhere = await Promise.all(
		merged.conflicts.map((conflict) => isKeptElsewhere(projectFolder, name, conflict, versions.before)),
	);
	const conflicts = merged.conflicts.filter((_, index) => !areKeptElsewhere[index]);
	const [, indent] = /^\{\r?\n([\t ]+)/.exec(former) ?? [];
	const end = former.endsWith("\n") ? "\n" : "";
	const text = withLineEndsOf(former, toTextAsRead(merged.value as PlainRecord, indent) + end); // merging records gives a record
	await (conflicts.length > 0 ? replaceOthers(path, text) : files.write(path, text));
	return [{ kind: conflicts.length > 0 ? "contested" : "merged", name, contested: nameValues(conflicts) }];
}

/**
 * Whether one side has edited a material that the other has taken off this mesh, or both have put it on, and other meshes have it:
 * then the edit isn't lost.
 */
async function isKeptElsewhere(
	projectFolder: string,
	name: string,
	[list = "", id, ...inside]: string[],
	before: unknown,
): Promise<boolean> {
	const isMaterial = /^(materials|multiMaterials)$/.test(list) && id !== undefined;
	const wasWorn = isMaterial && (before as PlainRecord | undefined)?.[list]?.some((material: PlainRecord) => material.id === id);
	if (!isMaterial || (inside.length > 0 && wasWorn)) {
		return false;
	}
	const places = [paths.dirname(name), `:(exclude,literal)${name}`];
	return runGit(projectFolder, ["grep", "--quiet", "--fixed-strings", `"id": ${JSON.stringify(id)}`, "--", ...places]).then(
		() => true,
		() => false, // it fails when there is none
	);
}

type Log = Pick<typeof consolePanel, "log" | "warn">;

/** Reads a file of the project. If it has conflict marks, they are resolved first. */
export async function readMerged(path: string, projectFolder: string, log: Log = consolePanel): Promise<string> {
	const text = await files.readText(path);
	if (chooseFirstVersion(text) === text) {
		return text;
	}
	await mergeConflicts(projectFolder, log);
	return files.readText(path);
}

/** Files of the present merge that were told of. What the user removes of their models, until it is committed, stays away. */
const told = new Set<string>();

/**
 * Resolves merge conflicts in the project's files. Without git, or in a project that the user doesn't trust, they stay, and the
 * first version is read.
 */
export async function mergeConflicts(projectFolder: string, console: Log): Promise<void> {
	try {
		const unmerged = await listUnmerged(projectFolder);
		if (unmerged.versions.size === 0) {
			told.clear();
			return;
		}
		const news = await mergeFiles(projectFolder, unmerged.versions, console);
		const isLeft = (ids: ObjectIds) => ids.before !== undefined && !isWhole(ids);
		const left = [...unmerged.versions].flatMap(([name, ids]) => (isLeft(ids) && isOwnFormat(name) && !told.has(name) ? name : []));
		news.push(...(await keepEdited(projectFolder, left, unmerged)));
		const undecided = (await chooseData(projectFolder, unmerged)).filter((name) => !told.has(name));
		news.push(...undecided.map((name): FileNews => ({ kind: "vertices", name })));
		for (const name of [...left, ...undecided]) {
			told.add(name);
		}
		reportNews(console, await describeNews(projectFolder, news));
	} catch (error) {
		console.warn(`What git could not merge stays as it is: ${reasonOf(error)}`);
	}
}
