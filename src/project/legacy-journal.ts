import { type FileInfo, files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { type Journal, journalName, stagingName } from "./folder-transaction.ts";
import { listSceneFiles } from "./scene-folder.ts";

/** What the first versions wrote of a save: they kept nothing by which one could see what became of the files since. */
export interface LegacyJournal {
	/** File → the staged file that takes its place. */
	replaced: Record<string, string>;
	removed: string[];
}

export const isLegacyJournal = (journal: PlainRecord): journal is LegacyJournal =>
	isRecord(journal.replaced) && Array.isArray(journal.removed);

/** No file on the disk is like this one. */
const unlikeAny: FileInfo = { size: -1, modified: -1 };

/**
 * Says it in the present form. The versions before are gone, so there is no way back: the save is finished, or, where anybody
 * has written one of its files since, what is left of it is set aside.
 */
export async function convertLegacyJournal(folder: string, { replaced, removed }: LegacyJournal): Promise<Journal> {
	const staging = paths.join(folder, stagingName);
	const [present, staged, end] = await Promise.all([
		listSceneFiles(folder),
		files.listTree(staging),
		files.stat(paths.join(staging, journalName)),
	]);
	const names = [...Object.keys(replaced), ...removed];
	// What the save itself put in place was written before its journal.
	const isUntouched = names.every((name) => (present.get(name)?.modified ?? 0) <= (end?.modified ?? 0));
	const journal: Journal = {};
	for (const [name, number] of Object.entries(replaced)) {
		const now = present.get(name) ?? null;
		if (staged.has(number)) {
			journal[name] = { number: Number(number), digest: 0, after: null, before: isUntouched ? now : unlikeAny };
		} else if (isUntouched) {
			journal[name] = { number: Number(number), digest: 0, after: now, before: null };
		}
	}
	for (const [index, name] of removed.entries()) {
		const now = present.get(name);
		if (now && isUntouched) {
			journal[name] = { number: index, digest: null, after: null, before: now };
		}
	}
	return journal;
}
