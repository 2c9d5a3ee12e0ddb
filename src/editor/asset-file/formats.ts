import { chooseFirstVersion, parseJsonFile } from "desktop-shell/json";
import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { merge } from "../../kinds/files/merge/merge.ts";
import { isRecord, toTextAsRead } from "../../kinds/files/unread-values.ts";
import { FolderTransaction } from "../../project/folder-transaction.ts";
import { readMerged } from "../../project/git/merge-conflicts.ts";
import { recoverInterruptedTransaction } from "../../project/recover-transaction.ts";
import { holdsTwoVersions, replaceFile, replaceOthers } from "../../project/replace-others.ts";
import { consolePanel } from "../../tools/console-lines.ts";
import { digestBytes } from "../../tools/digest.ts";
import { projectConfiguration } from "../../tools/project-root.ts";

/** How a kind of asset is stored on the disk. */
export interface AssetFormat<C> {
	/** A value that changes whenever somebody writes the file. Null when it doesn't exist. */
	getState(path: string): Promise<string | null>;
	read(path: string): Promise<C>;
	/** Writes everything or nothing. A version by somebody else goes to the trash first. */
	write(path: string, content: C, isOthers: boolean): Promise<void>;
	/** Equal for equal contents. */
	fingerprint(content: C): string;
	/** Joins what was changed here and by others. Without it, one of the two counts. */
	merge?(versions: { before: C; theirs: C; ours: C }): { value: unknown; conflicts: unknown[] };
	/** It is a folder, whose files are watched. */
	isFolder?: boolean;
}

async function readRecord(path: string): Promise<PlainRecord> {
	const project = projectConfiguration.path;
	const text = await (project ? readMerged(path, paths.dirname(project)) : files.readText(path));
	const first = chooseFirstVersion(text);
	if (first !== text) {
		consolePanel.warn(`"${path}" holds two versions that git could not merge. Its editor shows the first one.`);
	}
	const content = parseJsonFile(path, first);
	if (!isRecord(content)) {
		throw new Error(`${path} contains no JSON object`);
	}
	return content;
}

/** One file that holds a record. */
export const jsonFile = (indentation: number | "\t"): AssetFormat<PlainRecord> => ({
	async getState(path) {
		const status = await files.stat(path);
		return status && `${status.size} ${status.modified}`;
	},
	read: readRecord,
	async write(path, content, isOthers) {
		const text = toTextAsRead(content, indentation);
		// Files are replaced by renaming, which would ignore their read-only flag.
		if ((await files.stat(path))?.isReadOnly) {
			throw new Error(`"${paths.basename(path)}" is read-only`);
		}
		await files.createFolder(paths.dirname(path));
		await (isOthers ? replaceOthers : replaceFile)(path, text);
	},
	fingerprint: (content) => JSON.stringify(content),
	merge,
});

/** A package is described by its config.json: without it, the other files mean nothing. */
const packageRecord = "config.json";

/** For a folder that is one asset to the user, by the names of its files: "config.json" as a record, all others as bytes. */
export type PackageContent = Record<string, PlainRecord | Uint8Array>;

/**
 * Other files that can't be read are missing from the content. A save moves them to the trash, like all files that the content
 * doesn't have.
 */
export const packageFolder: AssetFormat<PackageContent> = {
	isFolder: true,
	async getState(path) {
		return (await files.exists(path)) ? JSON.stringify([...(await files.listTree(path))]) : null;
	},
	async read(path) {
		await recoverInterruptedTransaction(path, () => {});
		const present = await files.listTree(path);
		const found: PackageContent = {};
		if (present.has(packageRecord)) {
			found[packageRecord] = await readRecord(paths.join(path, packageRecord));
		}
		const others = [...present.keys()].filter((name) => name !== packageRecord);
		const contents = await files.readMany(others.map((name) => paths.join(path, name)));
		for (const [index, name] of others.entries()) {
			const content = contents[index]!;
			if (content instanceof Error) {
				console.warn(`"${paths.join(path, name)}" can't be read.`, content);
			} else {
				found[name] = content;
			}
		}
		return found;
	},
	async write(path, content, isOthers) {
		await files.createFolder(path);
		const present = await files.listTree(path);
		const transaction = new FolderTransaction(path);
		try {
			for (const [name, value] of Object.entries(content)) {
				if ((await files.stat(paths.join(path, name)))?.isReadOnly) {
					throw new Error(`"${name}" is read-only`);
				}
				await transaction.stage(name, value instanceof Uint8Array ? value : JSON.stringify(value, null, "\t"));
			}
			const removed = [...present.keys()].filter((name) => !Object.hasOwn(content, name));
			const contested = (await holdsTwoVersions(paths.join(path, packageRecord))) ? [packageRecord] : [];
			const { failures } = await transaction.commit(present, removed, new Set(isOthers ? present.keys() : [...removed, ...contested]));
			for (const [, error] of failures) {
				throw error;
			}
		} finally {
			await transaction.close();
		}
	},
	fingerprint: (content) => JSON.stringify(content, (_, value) => (value instanceof Uint8Array ? digestBytes(value) : value)),
};
