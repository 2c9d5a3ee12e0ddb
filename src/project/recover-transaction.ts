import { type FileInfo, files, paths, system } from "desktop-shell/page";
import { isRecord } from "../kinds/files/unread-values.ts";
import { digestBytes } from "../tools/digest.ts";
import { forEachPooled } from "../tools/pool.ts";
import { isMissing } from "../tools/reason.ts";
import { carryOut, type FileChange, filesAtOnce, type Journal, journalName, removeStaging, stagingName } from "./folder-transaction.ts";
import { listSceneFiles } from "./scene-folder.ts";

const rescueName = "Interrupted save";

/** A change as it was when everything ended, and what became of its file since then. */
interface Found {
	name: string;
	change: FileChange;
	wasDone: boolean;
	/** Nobody has written the file since. */
	isAsLeft: boolean;
	isMissing: boolean;
}

/**
 * Brings a folder to a whole state after a save that was cut off: the new one, or the one before. Files that others have
 * written since then stay as they are, and with them fits only the state before. Returns what the user must know of it.
 * Does nothing in the usual case.
 */
export async function recoverInterruptedTransaction(folder: string, onFound: () => void): Promise<string | null> {
	const staging = paths.join(folder, stagingName);
	if (!(await files.exists(staging))) {
		return null;
	}
	onFound();
	const text = await readJournal(folder);
	if (text === null) {
		await files.removeTree(staging, folder); // nothing had been changed yet
		return null;
	}
	const journal = await parseJournal(folder, text);
	if (!journal) {
		return setAside(folder);
	}
	const message = await mend(folder, journal);
	await removeStaging(folder);
	return message;
}

async function mend(folder: string, journal: Journal): Promise<string | null> {
	const found = await findChanges(folder, journal);
	if (found.every(({ wasDone }) => wasDone)) {
		return null;
	}
	const isUntouched = found.every(({ isAsLeft }) => isAsLeft);
	// Before the first change the folder looks like one that was put back to where it was.
	const replaced = found.filter(({ change }) => change.before);
	const hasBegun = (replaced.length > 0 ? replaced : found).some(
		({ wasDone, change, isMissing }) => wasDone || (change.isTrashed && isMissing),
	);
	if (isUntouched && (hasBegun || !(await wasGitUsedSince(folder)))) {
		await finish(folder, found);
		return null;
	}
	const rescue = await rescueNewVersions(folder, found);
	await takeBack(folder, found);
	return rescue;
}

/** A reset leaves no trace in files that were still as they had been committed. It leaves one in git's own. */
async function wasGitUsedSince(folder: string): Promise<boolean> {
	const journal = await files.stat(paths.join(folder, stagingName, journalName));
	for (let parent = folder; paths.dirname(parent) !== parent; parent = paths.dirname(parent)) {
		const index = await files.stat(paths.join(parent, ".git/index")).catch(() => null);
		if (index) {
			return index.modified > (journal?.modified ?? 0);
		}
	}
	return false;
}

const isSame = (a: FileInfo | null | undefined, b: FileInfo | null | undefined) => a?.size === b?.size && a?.modified === b?.modified;

async function findChanges(folder: string, journal: Journal): Promise<Found[]> {
	const [present, staged] = await Promise.all([listSceneFiles(folder), files.listTree(paths.join(folder, stagingName))]);
	return Promise.all(
		Object.entries(journal).map(async ([name, change]) => {
			const { number, digest, after, before, isTrashed } = change;
			const now = present.get(name);
			const isMissing = !now;
			if (digest === null) {
				const wasDone = staged.has(`${number}.gone`) || Boolean(isTrashed && isMissing);
				return { name, change, wasDone, isMissing, isAsLeft: wasDone ? isMissing : isSame(now, before) };
			}
			const wasDone = !staged.has(String(number));
			const isAsLeft = wasDone
				? isSame(now, after) || (now?.size === after?.size && (await holds(paths.join(folder, name), digest)))
				: isSame(now, before) || Boolean(isTrashed && isMissing);
			return { name, change, wasDone, isMissing, isAsLeft };
		}),
	);
}

/** A folder that was copied has new times, and the same contents. */
const holds = (path: string, digest: number) =>
	files.read(path).then(
		(content) => digestBytes(content) === digest,
		() => false,
	);

async function finish(folder: string, found: Found[]): Promise<void> {
	const pending = found.filter(({ wasDone }) => !wasDone);
	const failures = await carryOut(
		folder,
		pending.map(({ name, change }) => [name, change]),
	);
	for (const [name, error] of failures) {
		const staging = paths.join(folder, stagingName);
		throw new Error(
			`An interrupted save can't be finished: "${name}" can't be moved to the scene folder (${error.message}). It is kept in ${staging}.`,
		);
	}
}

async function takeBack(folder: string, found: Found[]): Promise<void> {
	const changed = found.filter(({ wasDone, isAsLeft, isMissing, change }) => isAsLeft && (wasDone || (change.isTrashed && isMissing)));
	await forEachPooled(changed, filesAtOnce, async ({ name, change }) => {
		const path = paths.join(folder, name);
		const kept = paths.join(folder, stagingName, `${change.number}.${change.digest === null && !change.isTrashed ? "gone" : "former"}`);
		await (change.before ? files.rename(kept, path) : files.remove(path));
	});
}

/** What the user had saved is not lost. One folder: thousands of files would push everything else out of the trash's view. */
async function rescueNewVersions(folder: string, found: Found[]): Promise<string> {
	const rescue = paths.join(folder, rescueName);
	const saved = found.filter(({ change, wasDone, isAsLeft }) => change.digest !== null && (!wasDone || isAsLeft));
	for (const subfolder of new Set(saved.map(({ name }) => paths.dirname(paths.join(rescue, name))))) {
		await files.createFolder(subfolder);
	}
	await forEachPooled(saved, filesAtOnce, ({ name, change, wasDone }) =>
		files.link(wasDone ? paths.join(folder, name) : paths.join(folder, stagingName, String(change.number)), paths.join(rescue, name)),
	);
	const note = saved.length > 0 ? ` What was being saved is ${moveToTrash(rescue)}.` : "";
	return `A save of this scene was interrupted, and other programs have changed its folder since. It stays as they left it.${note}`;
}

/** Nobody knows what it means, and it may be all that is left of somebody's work. */
async function setAside(folder: string): Promise<string> {
	const rescue = paths.join(folder, rescueName);
	await files.rename(paths.join(folder, stagingName), rescue);
	return `A save of this scene was interrupted, and its remains can't be read. They are ${moveToTrash(rescue)}, and the scene stays as it is.`;
}

/** Returns where it is now. */
const moveToTrash = (path: string) => (system.trash([path]) ? `in the folder "${paths.basename(path)}" in the trash` : `in "${path}"`);

/** Null when the save was cut off before it had one. */
async function readJournal(folder: string): Promise<string | null> {
	try {
		return await files.readText(paths.join(folder, stagingName, journalName));
	} catch (error) {
		if (isMissing(error)) {
			return null;
		}
		throw error;
	}
}

/** Null for one that is not ours: journals are written as a whole. */
async function parseJournal(folder: string, text: string): Promise<Journal | null> {
	let journal: unknown;
	try {
		journal = JSON.parse(text);
	} catch {
		return null;
	}
	return isRecord(journal) && (await isValid(folder, journal)) ? journal : null;
}

/** The folder may have come from anywhere: its journal must not reach beyond it, by names or by links. */
async function isValid(folder: string, journal: Journal): Promise<boolean> {
	const isFileName = (name: string) => !paths.isAbsolute(name) && !name.split(/[\\/]/).some((part) => part === "" || part.startsWith("."));
	const names = Object.keys(journal);
	if (!names.every(isFileName) || !Object.values(journal).every((change) => Number.isInteger(change?.number))) {
		return false;
	}
	const root = await files.realPath(folder);
	const subfolders = [...new Set([stagingName, ...names.map((name) => paths.dirname(name))])];
	const places = await Promise.all(subfolders.map((name) => files.realPath(paths.join(folder, name))));
	return subfolders.every((name, index) => places[index] === paths.join(root, name));
}
