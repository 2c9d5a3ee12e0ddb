import { type FileInfo, files, paths, system } from "desktop-shell/page";
import { digestBytes } from "../tools/digest.ts";
import { forEachPooled } from "../tools/pool.ts";
import { ifMissing } from "../tools/reason.ts";
import { carryOut, type FileChange, filesAtOnce, type Journal, journalName, removeStaging, stagingName } from "./folder-transaction.ts";
import { parseRecord } from "./load/read-files.ts";
import { listSceneFiles } from "./scene-folder.ts";
import { canWriteIn } from "./scene-lock.ts";

const rescueName = "Interrupted save";

/** A change in the journal of an interrupted save, and the present state of its file. */
interface FoundChange {
	name: string;
	change: FileChange;
	wasDone: boolean;
	/** The previous version is no longer in its place. */
	hasBegun: boolean;
	/** The file is as the interrupted save left it. */
	isAsLeft: boolean;
}

/**
 * Finishes or reverts an interrupted save, so that all files of the folder fit together again. If other programs have changed
 * files since, the save is reverted, and these files stay as they are. Returns a message for the user, or null.
 */
export async function recoverInterruptedTransaction(folder: string, onFound: () => void): Promise<string | null> {
	const staging = paths.join(folder, stagingName);
	if (!(await files.exists(staging))) {
		return null;
	}
	const text = await files.readText(paths.join(staging, journalName)).catch(ifMissing(null));
	if (!(await canWriteIn(folder))) {
		return (
			text &&
			"A save of this scene was interrupted. You can't write its folder, so it is shown as it is: some objects may not fit together."
		);
	}
	onFound();
	if (text === null) {
		await removeStaging(folder); // nothing had been changed yet
		return null;
	}
	// Journals are written atomically, so a damaged one is by another program.
	const journal = parseRecord(text);
	if (!journal || !(await isValid(folder, journal))) {
		return setAside(folder);
	}
	const message = await mend(folder, journal);
	await removeStaging(folder);
	return message;
}

async function mend(folder: string, journal: Journal): Promise<string | null> {
	const changes = await findChanges(folder, journal);
	if (changes.every(({ wasDone }) => wasDone)) {
		return null;
	}
	const isUntouched = changes.every(({ isAsLeft }) => isAsLeft);
	// Files with a previous version are changed first, so they show whether the save had begun. If not, the folder looks as after
	// a reset by git.
	const replaced = changes.filter(({ change }) => change.before);
	const hasBegun = (replaced.length > 0 ? replaced : changes).some((change) => change.hasBegun);
	if (isUntouched && (hasBegun || !(await wasGitUsedSince(folder)))) {
		await finish(folder, changes);
		return null;
	}
	const rescue = await rescueNewVersions(folder, changes);
	await takeBack(folder, changes);
	return rescue;
}

/** A reset doesn't touch files that still have their committed content, but it changes git's index. */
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

async function findChanges(folder: string, journal: Journal): Promise<FoundChange[]> {
	const [present, staged] = await Promise.all([listSceneFiles(folder), files.listTree(paths.join(folder, stagingName))]);
	return Promise.all(
		Object.entries(journal).map(async ([name, change]) => {
			const { number, digest, before, isTrashed } = change;
			const now = present.get(name);
			const isInTrash = Boolean(isTrashed && !now);
			const wasDone = digest === null ? isInTrash || staged.has(`${number}.gone`) : !staged.has(String(number));
			// The content counts, since all files of a copied folder have new dates.
			const presentDigest = wasDone && now ? await files.read(paths.join(folder, name)).then(digestBytes, () => Number.NaN) : null;
			const isAsLeft = wasDone ? presentDigest === digest : isInTrash || isSame(now, before);
			return { name, change, wasDone, hasBegun: wasDone || isInTrash, isAsLeft };
		}),
	);
}

async function finish(folder: string, changes: FoundChange[]): Promise<void> {
	const pending = changes.filter(({ wasDone }) => !wasDone);
	const failures = await carryOut(
		folder,
		pending.map(({ name, change }) => [name, change]),
	);
	const [failure] = failures;
	if (failure) {
		const [name, error] = failure;
		const staging = paths.join(folder, stagingName);
		throw new Error(
			`An interrupted save can't be finished: "${name}" can't be moved to the scene folder (${error.message}). It is kept in ${staging}.`,
		);
	}
}

async function takeBack(folder: string, changes: FoundChange[]): Promise<void> {
	const changed = changes.filter(({ hasBegun, isAsLeft }) => hasBegun && isAsLeft);
	await forEachPooled(changed, filesAtOnce, async ({ name, change }) => {
		const path = paths.join(folder, name);
		const kept = paths.join(folder, stagingName, `${change.number}.${change.digest === null && !change.isTrashed ? "gone" : "former"}`);
		await (change.before ? files.rename(kept, path) : files.remove(path));
	});
}

/** Moves what was being saved to the trash, in a folder of its own, since there may be thousands of files. */
async function rescueNewVersions(folder: string, changes: FoundChange[]): Promise<string> {
	const rescue = paths.join(folder, rescueName);
	const saved = changes.filter(({ change, wasDone, isAsLeft }) => change.digest !== null && (!wasDone || isAsLeft));
	for (const subfolder of new Set(saved.map(({ name }) => paths.dirname(paths.join(rescue, name))))) {
		await files.createFolder(subfolder);
	}
	await forEachPooled(saved, filesAtOnce, ({ name, change, wasDone }) =>
		files.link(wasDone ? paths.join(folder, name) : paths.join(folder, stagingName, String(change.number)), paths.join(rescue, name)),
	);
	const note = saved.length > 0 ? ` What was being saved is ${moveToTrash(rescue)}.` : "";
	return `A save of this scene was interrupted, and other programs have changed its folder since. It stays as they left it.${note}`;
}

/** Moves files without a valid journal to the trash: they may be the only copy of the user's work. */
async function setAside(folder: string): Promise<string> {
	const rescue = paths.join(folder, rescueName);
	await files.rename(paths.join(folder, stagingName), rescue);
	return `A save of this scene was interrupted, and its remains can't be read. They are ${moveToTrash(rescue)}, and the scene stays as it is.`;
}

/** Returns where it is now. */
const moveToTrash = (path: string) => (system.trash([path]) ? `in the folder "${paths.basename(path)}" in the trash` : `in "${path}"`);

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
