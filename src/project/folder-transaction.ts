import { files, paths, system } from "desktop-shell/page";
import { forEachPooled } from "../tools/pool.ts";
import { isMissing } from "./scene-folder.ts";

/** Hidden, so that no reader of the folder looks into it. */
const stagingName = ".save";
const journalName = "journal.json";
const filesAtOnce = 24;

/** What is still to be done to the folder once all new contents are on the disk. */
interface Journal {
	/** File → the staged file that takes its place. */
	replaced: Record<string, string>;
	removed: string[];
}

/** Why single files could not be changed, by name. */
export type TransactionFailures = Map<string, Error>;

/**
 * Changes many files of a folder as one: either all changes happen or none. New contents first gather in a hidden
 * folder beside the files; a journal then names what goes where. Whoever opens the folder after a crash finishes what
 * the journal says. Without it, a mesh could come to name geometry that was not written yet.
 */
export class FolderTransaction {
	private readonly _replaced: Record<string, string> = {};
	private _count = 0;

	constructor(private readonly _folder: string) {}

	private get _staging(): string {
		return paths.join(this._folder, stagingName);
	}

	/** Once for each file. */
	async stage(name: string, content: string | Uint8Array): Promise<void> {
		await this._open();
		const staged = String(++this._count);
		await files.write(paths.join(this._staging, staged), content);
		this._replaced[name] = staged;
	}

	/**
	 * Lets the changes happen. Of `foreign` files somebody else wrote the present version: it goes to the trash first,
	 * or stays.
	 */
	async commit(removed: string[], foreign: string[]): Promise<TransactionFailures> {
		if (Object.keys(this._replaced).length + removed.length === 0) {
			return new Map();
		}
		await this._open();
		await this._writeJournal(removed);
		const failures: TransactionFailures = new Map();
		for (const name of foreign) {
			if (!system.trash([paths.join(this._folder, name)])) {
				delete this._replaced[name];
				failures.set(name, new Error("another program has changed it, and that version can't be moved to the trash"));
			}
		}
		if (failures.size > 0) {
			await this._writeJournal(removed);
		}
		const others = await carryOut(this._folder, { replaced: this._replaced, removed }, files.remove);
		return new Map([...failures, ...others]);
	}

	/** Forgets whatever has not happened. Always call it at the end. */
	async close(): Promise<void> {
		const isOpen = await this._opening?.catch(() => false); // whoever staged something has heard of it
		if (isOpen) {
			await files.removeTree(this._staging, this._folder);
		}
	}

	private _opening: Promise<boolean> | undefined;

	/** Clears away what an earlier save left, after finishing it. */
	private _open(): Promise<boolean> {
		this._opening ??= finishInterruptedTransaction(this._folder).then(async () => {
			await files.createFolder(this._staging);
			return true;
		});
		return this._opening;
	}

	private _writeJournal(removed: string[]): Promise<void> {
		const journal: Journal = { replaced: this._replaced, removed };
		return files.write(paths.join(this._staging, journalName), JSON.stringify(journal));
	}
}

async function carryOut(
	folder: string,
	{ replaced, removed }: Journal,
	remove: (path: string) => Promise<void>,
): Promise<TransactionFailures> {
	const failures: TransactionFailures = new Map();
	const attempt = (name: string, step: () => Promise<void>) => step().catch((error: Error) => failures.set(name, error));
	await forEachPooled(Object.keys(replaced), filesAtOnce, (name) =>
		attempt(name, () => files.rename(paths.join(folder, stagingName, replaced[name]!), paths.join(folder, name))),
	);
	await forEachPooled(removed, filesAtOnce, (name) => attempt(name, () => remove(paths.join(folder, name))));
	return failures;
}

/** Brings a folder to a whole state after a save that was cut off. Does nothing in the usual case. */
export async function finishInterruptedTransaction(folder: string): Promise<void> {
	const staging = paths.join(folder, stagingName);
	if (!(await files.exists(staging))) {
		return;
	}
	const journal = await readJournal(staging);
	if (journal) {
		// What was done before the interruption fails for want of its file; that is as it should be. A file that should
		// have gone may have come back by other hands since then: hence the trash.
		const failures = await carryOut(folder, journal, async (path) => void ((await files.exists(path)) && system.trash([path])));
		for (const [name, error] of failures) {
			const staged = journal.replaced[name];
			if (staged && (await files.exists(paths.join(staging, staged)))) {
				throw new Error(
					`An interrupted save can't be finished: "${name}" can't be put in its place (${error.message}). It is kept in ${staging}.`,
				);
			}
		}
	}
	await files.removeTree(staging, folder);
}

async function readJournal(staging: string): Promise<Journal | undefined> {
	const isFileName = (name: unknown) =>
		typeof name === "string" && !paths.isAbsolute(name) && !name.split(/[\\/]/).some((part) => part === "" || part.startsWith("."));
	let text: string;
	try {
		text = await files.readText(paths.join(staging, journalName));
	} catch (error) {
		if (isMissing(error)) {
			return undefined; // nothing had been changed yet
		}
		throw error;
	}
	try {
		const { replaced, removed }: Journal = JSON.parse(text);
		// The folder may have come from anywhere: its journal must not reach beyond it.
		const isSound =
			Object.entries(replaced).every(([name, staged]) => isFileName(name) && /^\d+$/.test(staged)) && removed.every(isFileName);
		return isSound ? { replaced, removed } : undefined;
	} catch {
		return undefined; // not ours: journals are written as a whole
	}
}
