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
import { isWhole, listUnmerged, type ObjectIds, type Unmerged } from "./unmerged.ts";

// Git merges files line by line. If two people have changed neighbouring lines, it writes both versions into the file, between
// conflict marks. Its index still has the two complete versions and their common ancestor. Here these are merged value by value,
// before anything reads the file.

/** The output of git for all files could exceed the maximum length of a string. */
const filesAtOnce = 200;

/** Files whose format the editor knows. */
const isOwnFormat = (name: string): boolean =>
	findPackage(name) ? name.endsWith(".json") : isAsset(name, "project", "material", "nodeParticleSystemSet", "cinematic", "ragdoll", "gui");

const getObjectId = (record: unknown): unknown => isRecord(record) && (record.meshes?.[0]?.id ?? record.id ?? record.uniqueId);

/** Where git takes a file for a renamed one, its marks tell both names, as seen from the repository. */
function findFormerName(text: string, name: string): string | undefined {
	const [one = "", other = ""] = [/^<{7,} .*:(.+?)\r?$/m, /^>{7,} .*:(.+?)\r?$/m].map((mark) => mark.exec(text)?.[1]);
	const [present, former] = one.endsWith(name) ? [one, other] : [other, one];
	const folder = present.slice(0, -name.length);
	// What looks like a mark may be somebody's text, and must not lead out of the project.
	return former.startsWith(folder) && !former.includes("../") ? former.slice(folder.length) : undefined;
}

type Log = Pick<typeof consolePanel, "log" | "warn">;

/** Files of the present merge that were told of. What the user removes of their models, until it is committed, stays away. */
const told = new Set<string>();

class ConflictMerger {
	/** Renamed assets: their new paths don't count as edits of the objects that use them. */
	private _moves: MovedPath[] = [];
	/** Values of materials in conflict, both versions of which stay somewhere. */
	private readonly _kept = new Set<string>();

	constructor(
		private readonly _projectFolder: string,
		private readonly _unmerged: Unmerged["versions"],
		private readonly _console: Log,
	) {}

	async mergeAll(): Promise<FileNews[]> {
		const open = await this._readOpen();
		if (open.length > 0) {
			this._moves = await findMovesInGit(this._projectFolder).catch(() => []); // a long history takes too long
		}
		const news: FileNews[] = [];
		for (let next = 0; next < open.length; next += filesAtOnce) {
			const batch = open.slice(next, next + filesAtOnce);
			const wanted = batch.flatMap(([name]) => Object.values(this._unmerged.get(name)!).filter(Boolean)); // it was listed there
			const texts = await readObjects(this._projectFolder, wanted);
			const merging = batch.map(([name, text]) =>
				this._mergeFile(name, text, texts).catch((error): FileNews[] => {
					this._console.warn(`Git could not merge "${name}", and it can't be done here: ${reasonOf(error)}`);
					return [];
				}),
			);
			news.push(...(await Promise.all(merging)).flat());
		}
		return news;
	}

	/** The texts of files with conflict marks, and of those that one side has removed. The user has resolved the other conflicts already. */
	private async _readOpen(): Promise<[name: string, text: string][]> {
		const open: [string, string][] = [];
		for await (const { name, content } of readFiles(this._projectFolder, [...this._unmerged.keys()].filter(isOwnFormat))) {
			const text = content instanceof Error ? "" : decodeText(content);
			if (chooseFirstVersion(text) !== text || (text && !isWhole(this._unmerged.get(name)!) && !told.has(name))) {
				open.push([name, text]);
			}
		}
		return open;
	}

	private async _mergeFile(name: string, present: string, texts: ReadonlyMap<string, string>): Promise<FileNews[]> {
		const ids = this._unmerged.get(name)!;
		const parse = (text: string | undefined, choose = chooseFirstVersion) =>
			text && parseJson(replaceMovedPaths(choose(text), this._moves));
		const [former, ours, theirs] = [ids.before, ids.ours, ids.theirs].map((id = "") => texts.get(id));
		const before = joinAncestors(parse(former), parse(former, chooseLastVersion));
		const versions: Versions = { before, ours: parse(ours), theirs: parse(theirs) };
		if (isWhole(ids)) {
			const removed = await this._separateObjects(name, present, versions, texts);
			const own = withLineEndsOf(present, ours!); // git has what its index names
			return removed ? this._mergeFile(removed, present, texts) : this._write(name, own, versions);
		}
		const mixed = ids.mixed && texts.get(ids.mixed);
		// Git has mixed the only version with another object. The user may have resolved that already.
		if (mixed && withLineEndsOf(present, mixed) === present) {
			const left = replaceMovedPaths((ours ?? theirs)!, this._moves); // one side has it
			await files.write(paths.join(this._projectFolder, name), withLineEndsOf(present, left));
		}
		const renamed = before ? await this._readInRenamedScene(name) : null;
		if (renamed) {
			const other = parse(renamed.text);
			const news = await this._write(renamed.name, renamed.text, {
				before,
				ours: versions.ours ?? other,
				theirs: versions.theirs ?? other,
			});
			await files.remove(paths.join(this._projectFolder, name));
			return news;
		}
		return (await this._removeUnedited(name, versions)) ? [{ kind: "merged", name }] : [];
	}

	/**
	 * If one side removes an object and adds another, git may take the new file for the old one with a new name, and mix it with what the
	 * other side has made of the old one. This gives each object its own file again, and returns the name of the removed one.
	 */
	private async _separateObjects(name: string, present: string, versions: Versions, texts: ReadonlyMap<string, string>) {
		const ids = this._unmerged.get(name)!;
		const [isOurs, isTheirs] = [versions.ours, versions.theirs].map((side) => getObjectId(side) === getObjectId(versions.before));
		const formerName = findFormerName(present, name);
		if (isOurs === isTheirs || !formerName) {
			return null;
		}
		const [edited, added] = isOurs ? (["ours", "theirs"] as const) : (["theirs", "ours"] as const);
		const removed = this._followScene(formerName);
		const write = (file: string, id = "") => files.write(paths.join(this._projectFolder, file), withLineEndsOf(present, texts.get(id)!)); // git has both
		await write(removed, ids[edited]);
		await write(name, ids[added]);
		this._unmerged.set(removed, { before: ids.before, [edited]: ids[edited] });
		return removed;
	}

	/** The name that the file has if its scene was renamed. */
	private _followScene(name: string): string {
		const move = this._moves.find(([oldPath]) => oldPath === findPackage(name));
		return move ? `${move[1]}${name.slice(move[0].length)}` : name;
	}

	/**
	 * If one has renamed the scene and changed most of an object, git takes its file for a new one, and leaves the version of the other
	 * in the old folder. Null if the renamed scene doesn't have this object.
	 */
	private async _readInRenamedScene(name: string): Promise<{ name: string; text: string } | null> {
		const newName = this._followScene(name);
		const text = newName !== name && (await files.readText(paths.join(this._projectFolder, newName)).catch(ifMissing("")));
		return text ? { name: newName, text } : null;
	}

	/**
	 * An object that one has removed stays away if the other has only edited its material, or renamed the scene. If one has removed the
	 * scene itself, all objects stay.
	 */
	private async _removeUnedited(name: string, { before, ours, theirs }: Versions): Promise<boolean> {
		const scene = findPackage(name);
		const settings = this._unmerged.get(`${scene}/config.json`);
		const left = ours ?? theirs;
		const isUnedited = isRecord(before) && isRecord(left) && !isEdited(withoutMaterials(before), withoutMaterials(left));
		if (!scene || !isUnedited || (settings && !isWhole(settings))) {
			return false;
		}
		const data = listDataNames(left).map((data) => `${scene}/${data}`);
		for (const removed of [name, ...data.filter((data) => this._unmerged.has(data))]) {
			await files.remove(paths.join(this._projectFolder, removed)).catch(ifMissing(undefined));
		}
		return true;
	}

	/** Writes what the versions of a file give, in the format of `former`. */
	private async _write(name: string, former: string, versions: Versions): Promise<FileNews[]> {
		const { value, conflicts } = merge(versions);
		const contested: string[][] = [];
		for (const conflict of conflicts) {
			if (await this._isLost(name, conflict, versions.before)) {
				contested.push(conflict);
			}
		}
		const [, indent] = /^\{\r?\n([\t ]+)/.exec(former) ?? [];
		const end = former.endsWith("\n") ? "\n" : "";
		const text = withLineEndsOf(former, toTextAsRead(value as PlainRecord, indent) + end); // merging records gives a record
		const path = paths.join(this._projectFolder, name);
		await (contested.length > 0 ? replaceOthers(path, text) : files.write(path, text));
		return [{ kind: contested.length > 0 ? "contested" : "merged", name, contested: nameValues(contested) }];
	}

	/**
	 * The file of each mesh has a copy of its material. What one side has made of that isn't lost if the same is in the trash already, or if
	 * the other has only taken it off this mesh, or put it on, and others wear it.
	 */
	private async _isLost(name: string, conflict: string[], before: unknown): Promise<boolean> {
		const [list = "", id, ...inside] = conflict;
		if (!/^(materials|multiMaterials)$/.test(list) || id === undefined) {
			return true;
		}
		const value = [paths.dirname(name), ...conflict].join("\n");
		if (this._kept.has(value)) {
			return false;
		}
		this._kept.add(value);
		const wasWorn = (before as PlainRecord | undefined)?.[list]?.some((material: PlainRecord) => material.id === id);
		return (inside.length > 0 && wasWorn) || !(await this._isWornElsewhere(paths.dirname(name), id));
	}

	/** In a file that git has merged itself. */
	private async _isWornElsewhere(folder: string, materialId: string): Promise<boolean> {
		const search = ["grep", "--files-with-matches", "-z", "--fixed-strings", `"id": ${JSON.stringify(materialId)}`, "--", folder];
		const found = await runGit(this._projectFolder, search).catch(() => ""); // it fails when there is none
		return found.split("\0").some((file) => file && !this._unmerged.has(file));
	}
}

/** Reads a file of the project. If it has conflict marks, they are resolved first. */
export async function readMerged(path: string, projectFolder: string, log: Log = consolePanel): Promise<string> {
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
	try {
		const unmerged = await listUnmerged(projectFolder);
		if (unmerged.versions.size === 0) {
			told.clear();
			return;
		}
		const news = await new ConflictMerger(projectFolder, unmerged.versions, console).mergeAll();
		const isUntold = (name: string) => !told.has(name);
		const isRemovedByOne = ([name, ids]: [string, ObjectIds]) => isOwnFormat(name) && ids.before !== undefined && !isWhole(ids);
		const removedByOne = [...unmerged.versions].filter(isRemovedByOne).flatMap(([name]) => (isUntold(name) ? name : []));
		news.push(...(await keepEdited(projectFolder, removedByOne, unmerged)));
		const undecided = (await chooseData(projectFolder, unmerged)).filter(isUntold);
		news.push(...undecided.map((name): FileNews => ({ kind: "vertices", name })));
		for (const name of [...removedByOne, ...undecided]) {
			told.add(name);
		}
		reportNews(console, await describeNews(projectFolder, news));
	} catch (error) {
		console.warn(`What git could not merge stays as it is: ${reasonOf(error)}`);
	}
}
