import { files, paths, system } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { findAssetFacts, findPackage, getExtension, isAsset, isPackage, namesOthers } from "../assets/index.ts";
import { toTextAsRead } from "../kinds/files/unread-values.ts";
import { consolePanel } from "../tools/console-lines.ts";
import { findAvailableFilename } from "../tools/fs.ts";
import { withNewIds } from "../tools/new-ids.ts";
import { reasonOf } from "../tools/reason.ts";
import { noteWriting } from "../tools/running-writes.ts";
import { getDraftPath, takePlace } from "./drafts.ts";
import { parseRecord, readFiles } from "./load/read-files.ts";
import { listMaterialNumbers } from "./material-files.ts";
import { readMovedModels } from "./moves/moved-models.ts";
import { replacePathsInFiles } from "./moves/rewrite/path-replacers.ts";
import type { MovedPath } from "./moves/rewrite/replace-paths.ts";
import { listOwnFiles } from "./numbered-files.ts";
import { renumberScene } from "./renumber-scene.ts";

/** Scenes and games refer to what came from a file by these values. */
const numberNames = ["id", "uniqueId"] as const;

const getNumbers = (record: PlainRecord): PlainRecord => Object.fromEntries(numberNames.map((name) => [name, record[name]]));

const isFolder = async (path: string) => (await files.stat(path))?.isFolder ?? false;

const isLink = async (path: string) =>
	(await files.realPath(path)) !== paths.join(await files.realPath(paths.dirname(path)), paths.basename(path));

const isOwnFolder = async (path: string) => (await isFolder(path)) && !(await isLink(path));

/**
 * Only plain folders are merged, since many asset packs have a folder called "textures". A scene folder is replaced as a whole,
 * and so is a link, which may lead to somebody else's files.
 */
const areJoined = async (copy: string, target: string) => !isPackage(target) && (await isOwnFolder(target)) && isOwnFolder(copy);

async function moveToTrash(path: string, what = "is there already"): Promise<void> {
	if (!system.trash([path])) {
		throw new Error(`"${paths.basename(path)}" ${what} and can't be moved to the trash`);
	}
}

const isPlainFile = async (path: string) => !(await isFolder(path)) && !(await isLink(path));

/** Replaces a plain file atomically. That isn't possible for a folder: the old one has to be moved away first. */
async function replace(copy: string, target: string, previousPath: string): Promise<void> {
	await files.createFolder(paths.dirname(previousPath));
	if ((await isPlainFile(copy)) && (await isPlainFile(target))) {
		await files.link(target, previousPath);
		await files.rename(copy, target);
	} else {
		await takePlace(copy, target, () => files.move(target, previousPath));
	}
}

export interface Copy {
	from: string;
	to: string;
}

/** A copy beside its place. */
interface Draft extends Copy {
	path: string;
	/** Of all files in it. That of a file alone is empty. */
	names: string[];
}

async function makeDraft({ from, to, path, names }: Draft): Promise<void> {
	if (paths.isInside(from, to)) {
		throw new Error("a folder can't be copied into itself");
	}
	await files.copy(from, path);
	if (!(await isFolder(path))) {
		names.push("");
	} else if (!(await isLink(path))) {
		names.push(...(await files.listTree(path)).keys());
	}
}

/** The names of its files, and of packages as a whole. */
const listEntries = ({ to, names }: Draft): string[] => {
	const top = paths.basename(to);
	const entries = names.map((name) => findPackage(`${top}/${name}`) ?? `${top}/${name}`);
	return [...new Set(entries)].map((entry) => entry.slice(top.length + 1));
};

/** Copies files and folders into a project, from within it or from elsewhere. */
export class AssetCopier {
	/** Paths of the copies, and whether each has replaced something. */
	readonly arrived = new Map<string, boolean>();
	/** By extension: the ids of all such files in the project, by their paths. */
	private readonly _known = new Map<string, Promise<Map<string, PlainRecord>>>();

	constructor(private readonly _projectFolder: string) {}

	/** Whatever is at `to` goes to the trash. Folders are merged: of those, only the files that are replaced go. */
	async copy(from: string, to: string): Promise<void> {
		const [result] = await this.copyAll([{ from, to }]);
		if (result?.status === "rejected") {
			throw result.reason;
		}
	}

	/** Keeps together what refers to each other. One failure doesn't stop the others. */
	async copyAll(copies: readonly Copy[]): Promise<PromiseSettledResult<void>[]> {
		const endWriting = noteWriting();
		try {
			const results = await this._copyAll(copies);
			const copied = copies.filter((_, index) => results[index]!.status === "fulfilled");
			await this._followInModels(copied).catch((error) =>
				consolePanel.error(`A copied model can't be told where its files are: ${reasonOf(error)}`),
			);
			return results;
		} finally {
			endWriting();
		}
	}

	/** Models from this project go on naming their files, or the copies of these. */
	private async _followInModels(copies: readonly Copy[]): Promise<void> {
		const fromHere = copies.filter(({ from, to }) => from !== to && paths.isInside(this._projectFolder, from));
		const areLinks = await Promise.all(fromHere.map(({ to }) => isLink(to))); // writing through one would change the original
		const inProject = (path: string) => paths.relative(this._projectFolder, path);
		const named = new Map(fromHere.filter((_, index) => !areLinks[index]).map(({ from, to }) => [inProject(from), inProject(to)]));
		const follow = await readMovedModels(this._projectFolder, named);
		await follow(named);
	}

	private async _copyAll(copies: readonly Copy[]): Promise<PromiseSettledResult<void>[]> {
		const drafts = copies.map(({ from, to }): Draft => ({ from, to, path: getDraftPath(to), names: [] }));
		// Copy everything before replacing anything, in case a source can't be read to its end.
		const made = drafts.map(async (draft) => draft.from !== draft.to && makeDraft(draft));
		const ready = Promise.allSettled(made).then(() => this._separate(drafts));
		const put = async ({ from, to, path }: Draft, index: number) => {
			try {
				await made[index];
				await ready;
				if (from !== to) {
					await ((await areJoined(path, to)) ? this._join(path, to) : this._put(path, to));
				}
			} finally {
				await files.removeTree(path, paths.dirname(to)).catch(() => {}); // it has been moved there by now
			}
		};
		return Promise.allSettled(drafts.map(put));
	}

	private async _join(copy: string, target: string): Promise<void> {
		// All in one folder: hundreds of single files would fill the trash, and some systems take half a second for each.
		const folder = paths.dirname(target);
		const replaced = paths.join(folder, await findAvailableFilename(folder, `${paths.basename(target)} (replaced)`, ""));
		try {
			await this._putAll(copy, target, (path) => paths.join(replaced, paths.relative(target, path)));
		} finally {
			if (await files.exists(replaced)) {
				await moveToTrash(replaced, "holds what was replaced");
			}
		}
	}

	/** Leaves the other files of the target folder alone. One file that can't be replaced doesn't stop the rest. */
	private async _putAll(copy: string, target: string, getPreviousPath: (path: string) => string): Promise<void> {
		// Hidden files at the top of the assets folder are the editor's own bookkeeping for one project.
		const areBooks = target === paths.join(this._projectFolder, "assets");
		const entries = (await files.list(copy)).filter(({ name }) => !(areBooks && name.startsWith(".")));
		const results = await Promise.allSettled(
			entries.map(async ({ name }) => {
				const [from, to] = [paths.join(copy, name), paths.join(target, name)];
				await ((await areJoined(from, to)) ? this._putAll(from, to, getPreviousPath) : this._put(from, to, getPreviousPath(to)));
			}),
		);
		const failure = results.find(({ status }) => status === "rejected");
		if (failure) {
			throw (failure as PromiseRejectedResult).reason;
		}
	}

	/** Whatever is at `target` moves to `previousPath`, or to the trash without one. */
	private async _put(copy: string, target: string, previousPath?: string): Promise<void> {
		const isReplacing = await files.exists(target);
		if (!isReplacing) {
			await files.move(copy, target);
		} else if (!previousPath) {
			await takePlace(copy, target, () => moveToTrash(target));
		} else {
			await replace(copy, target, previousPath);
		}
		this.arrived.set(target, isReplacing);
	}

	/**
	 * Gives copies ids of their own: scenes and games would confuse two GUI files with the same id. Scenes that are copied along go on
	 * with the copies.
	 */
	private async _separate(drafts: readonly Draft[]): Promise<void> {
		const numbers = new Map<unknown, unknown>();
		for (const { path, to, names } of drafts) {
			for (const name of names) {
				await this._separateFile(paths.join(path, name), paths.join(to, name), numbers);
			}
		}
		const isFromHere = ({ from }: Copy) => paths.isInside(this._projectFolder, from);
		await this._keepTogether(drafts.filter((draft) => !isFromHere(draft)));
		for (const draft of drafts) {
			const scenes = listEntries(draft).filter((name) => isAsset(paths.join(draft.to, name), "scene"));
			const shared = isFromHere(draft) && scenes.length > 0 ? await listMaterialNumbers(this._projectFolder) : undefined;
			for (const name of shared || numbers.size > 0 ? scenes : []) {
				await renumberScene(paths.join(draft.path, name), numbers, shared);
			}
		}
	}

	/** What comes from another project, to another place than there, goes on naming what comes along. */
	private async _keepTogether(drafts: readonly Draft[]): Promise<void> {
		const moves = drafts.flatMap((draft) =>
			listEntries(draft).flatMap((name) => {
				const former = paths.join(draft.from, name);
				const present = paths.relative(this._projectFolder, paths.join(draft.to, name));
				const stored = [...former.matchAll(/(?<=\/)assets\//g)].map(({ index }) => former.slice(index));
				return stored.filter((path) => path !== present).map((path): MovedPath => [path, present]);
			}),
		);
		const naming = drafts.flatMap(({ path, to, names }) =>
			names.filter((name) => namesOthers(paths.join(paths.basename(to), name))).map((name) => paths.join(path, name)),
		);
		const areLinks = moves.length > 0 ? await Promise.all(naming.map(isLink)) : [];
		const own = naming.filter((_, index) => areLinks[index] === false);
		if (own.length > 0) {
			await replacePathsInFiles({ projectFolder: this._projectFolder, moves, paths: own });
		}
	}

	private async _separateFile(copy: string, target: string, numbers: Map<unknown, unknown>): Promise<void> {
		const { foundBy } = findAssetFacts(target) ?? {};
		if (!foundBy) {
			return;
		}
		const text = await files.readText(copy);
		const record = parseRecord(text); // damaged files are copied without changes
		const separated = record && (await this.separateRecord(record, target));
		if (separated && separated !== record) {
			numbers.set(record[foundBy], separated[foundBy]);
			await files.remove(copy); // the copy may be a link: writing through it would change the original
			await files.write(copy, toTextAsRead(separated, /^([ \t]+)"/m.exec(text)?.[1]));
		}
	}

	/** The record with its ids, or with new ones if another file of the project has these already. */
	async separateRecord(record: PlainRecord, target: string): Promise<PlainRecord> {
		const { foundBy } = findAssetFacts(target) ?? {};
		if (!foundBy || !record[foundBy]) {
			return record;
		}
		const known = await this._getKnown(getExtension(target));
		const isTaken = (numbers: PlainRecord) => [...known].some(([path, other]) => path !== target && other[foundBy] === numbers[foundBy]);
		let own = record;
		if (isTaken(record)) {
			// Whatever refers to the file that this one replaces then refers to it.
			const replaced = known.get(target);
			const isFree = replaced?.[foundBy] && !isTaken(replaced);
			own = isFree ? { ...record, ...replaced } : withNewIds(record);
		}
		known.set(target, getNumbers(own));
		return own;
	}

	private _getKnown(extension: string): Promise<Map<string, PlainRecord>> {
		const known = this._known.get(extension) ?? this._readKnown(extension);
		this._known.set(extension, known);
		return known;
	}

	private async _readKnown(extension: string): Promise<Map<string, PlainRecord>> {
		const known = new Map<string, PlainRecord>();
		for await (const { name, content } of readFiles(this._projectFolder, await listOwnFiles(this._projectFolder, extension))) {
			const record = parseRecord(content);
			if (record) {
				known.set(paths.join(this._projectFolder, name), getNumbers(record));
			}
		}
		return known;
	}
}
