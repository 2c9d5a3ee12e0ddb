import { type FileInfo, files, paths, system } from "desktop-shell/page";
import { digestBytes, digestText } from "../tools/digest.ts";
import { forEachPooled } from "../tools/pool.ts";
import { ifMissing, reasonOf } from "../tools/reason.ts";
import { Yielder } from "../tools/yielder.ts";
import { toJsonBlob } from "./json-blob.ts";

// Changes many files of a folder atomically: either all changes happen or none. New contents are first staged in a hidden folder
// beside the files. Then a journal, like the write-ahead log of a database, lists what goes where. Otherwise a crash could leave
// a mesh that refers to geometry which was never written. Each step is flushed to the disk before the next one begins, since a
// power cut could otherwise keep only the later one. recover-transaction.ts handles interrupted changes.

/** Hidden, so that it isn't taken for a part of the scene. */
export const stagingName = ".save";
export const journalName = "journal.json";
export const filesAtOnce = 24;
/** Moving files to the trash blocks the main thread. */
const trashedAtOnce = 16;

/**
 * The change of one file. For number 7, the staging folder contains the new content as "7", the previous version as "7.former",
 * and a removed file as "7.gone".
 */
export interface FileChange {
	number: number;
	/** Of the new content; null when the file is removed. */
	digest: number | null;
	/** Size and time of the previous version; null when there was none. */
	before: FileInfo | null;
	/** The previous version goes to the trash first, so that for a moment there is no file. */
	isTrashed: boolean;
}

export type Journal = Record<string, FileChange>;

/** File name → why it could not be changed. */
export type TransactionFailures = Map<string, Error>;

const mayNotRead = (error: unknown) => /^(EACCES|EPERM)$/.test((error as { code?: string }).code ?? "");

/** No file can be written at all, for instance in a read-only folder. */
export class NothingWritableError extends Error {}

/** Others have written files since this save has read them. */
export const overtakenError = new Error("other programs are changing these files");

export class FolderTransaction {
	private readonly _changes = new Map<string, Pick<FileChange, "number" | "digest">>();
	private readonly _staging: string;
	private _count = 0;
	private _opening: Promise<void> | undefined;

	constructor(private readonly _folder: string) {
		this._staging = paths.join(_folder, stagingName);
	}

	/** Call it once for each file. */
	async stage(name: string, content: string | Uint8Array): Promise<void> {
		await this._open();
		const number = ++this._count;
		await files.write(paths.join(this._staging, String(number)), content, { flush: false });
		this._changes.set(name, { number, digest: typeof content === "string" ? digestText(content) : digestBytes(content) });
	}

	/**
	 * Applies the changes. `present` describes the files in the folder. The present versions of `foreign` files are by other programs, so
	 * they are moved to the trash first; if that fails, they stay. Those that others have written since `present` was read stay, too, and
	 * fail with `overtakenError`. If `check` fails, nothing was changed.
	 */
	async commit(
		present: ReadonlyMap<string, FileInfo>,
		removed: readonly string[],
		foreign: ReadonlySet<string>,
		check = async () => {},
	): Promise<{ written: Map<string, FileInfo>; failures: TransactionFailures }> {
		if (this._changes.size + removed.length === 0) {
			return { written: new Map(), failures: new Map() };
		}
		await this._open();
		const staged = await files.listTree(this._staging);
		await files.flush([...staged.keys()].map((name) => paths.join(this._staging, name)));
		for (const name of removed) {
			this._changes.set(name, { number: ++this._count, digest: null });
		}
		const journal: Journal = Object.fromEntries(
			[...this._changes].map(([name, change]) => [name, { ...change, before: present.get(name) ?? null, isTrashed: foreign.has(name) }]),
		);
		await this._writeJournal(journal);
		await check();
		const failures = await carryOut(this._folder, Object.entries(journal));
		const written = [...this._changes].filter(([name, { digest }]) => digest !== null && !failures.has(name));
		return { written: new Map(written.map(([name, { number }]) => [name, staged.get(String(number))!])), failures }; // each was staged
	}

	/** Discards whatever wasn't committed. Always call it at the end. */
	async close(): Promise<void> {
		if (this._opening) {
			await removeStaging(this._folder);
		}
	}

	private _open(): Promise<void> {
		this._opening ??= this._createStaging().catch((error: Error) => {
			throw new NothingWritableError(error.message);
		});
		return this._opening;
	}

	private async _createStaging(): Promise<void> {
		// After a disk error, the staging folder of an earlier save may still be there, with the same file names.
		if (await files.exists(this._staging)) {
			await removeStaging(this._folder);
		}
		await files.createFolder(this._staging);
		// Where something could not be removed, other numbers are free.
		this._count = Math.max(0, ...[...(await files.listTree(this._staging)).keys()].map((name) => Number.parseInt(name, 10) || 0));
		// If a crash leaves the folder behind, it must not get into the user's next commit.
		await files.claim(paths.join(this._staging, ".gitignore"), "*");
	}

	/** Keeps the previous versions of the files, which are changed next. */
	private async _writeJournal(journal: Journal): Promise<void> {
		const replaced = Object.entries(journal).filter(([, { before, digest, isTrashed }]) => before && (digest !== null || isTrashed));
		// A hard link takes neither time nor space.
		await forEachPooled(replaced, filesAtOnce, async ([name, change]) => {
			try {
				await files.link(paths.join(this._folder, name), paths.join(this._staging, `${change.number}.former`));
			} catch (error) {
				if (!change.isTrashed || !mayNotRead(error)) {
					throw error;
				}
				// The previous version can't be restored after a crash, but it is in the trash.
				change.before = null;
			}
		});
		await files.write(paths.join(this._staging, journalName), await toJsonBlob(journal));
		await files.flush([this._staging, this._folder]);
	}
}

/** Returns the files that could not be moved. */
async function trash(folder: string, names: string[]): Promise<TransactionFailures> {
	const failures: TransactionFailures = new Map();
	const yielder = new Yielder();
	const toPath = (name: string) => paths.join(folder, name);
	const findPresent = async (candidates: string[]) => {
		const tags = await files.getTags(candidates.map(toPath));
		return candidates.filter((_, index) => tags[index] !== null);
	};
	for (let next = 0; next < names.length; next += trashedAtOnce) {
		// If this continues after a crash, some files are in the trash already.
		const present = await findPresent(names.slice(next, next + trashedAtOnce));
		if (!system.trash(present.map(toPath))) {
			for (const name of await findPresent(present)) {
				failures.set(name, new Error("another program has changed it, and that version can't be moved to the trash"));
			}
		}
		await yielder.yieldIfDue();
	}
	return failures;
}

/** Applies changes to the files. Those with a previous version come first, since they show after a crash whether the changes had begun. */
export async function carryOut(folder: string, changes: [name: string, change: FileChange][]): Promise<TransactionFailures> {
	const staging = paths.join(folder, stagingName);
	const failures = await trash(
		folder,
		changes.flatMap(([name, { isTrashed }]) => (isTrashed ? [name] : [])),
	);
	const left = changes.filter(([name, { digest, isTrashed }]) => !failures.has(name) && !(digest === null && isTrashed));
	for (const isReplaced of [true, false]) {
		const group = left.filter(([, { before }]) => Boolean(before) === isReplaced);
		await forEachPooled(group, filesAtOnce, async ([name, { number, digest, before, isTrashed }]) => {
			const path = paths.join(folder, name);
			const [from, to] = digest === null ? [path, paths.join(staging, `${number}.gone`)] : [paths.join(staging, String(number)), path];
			const outcome = await files.rename(from, to, { path, info: isTrashed ? null : before }).catch((error: Error) => error);
			if (outcome !== true) {
				failures.set(name, outcome || overtakenError);
			}
		});
	}
	const folders = new Set(left.map(([name]) => paths.dirname(paths.join(folder, name))));
	await files.flush([staging, ...folders]);
	return failures;
}

/**
 * The journal is removed first, since it would be invalid without the files that it lists. Without a journal the rest means nothing:
 * if another program holds on to it, the next save goes on in there.
 */
export async function removeStaging(folder: string): Promise<void> {
	const staging = paths.join(folder, stagingName);
	await files.remove(paths.join(staging, journalName)).catch(ifMissing(undefined));
	await files.removeTree(staging, folder).catch((error) => console.warn(`"${staging}" stays for now: ${reasonOf(error)}`));
}
