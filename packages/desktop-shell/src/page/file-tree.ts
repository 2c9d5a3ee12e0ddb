import type { FileTree, FolderEntry } from "../messages.ts";

/** Changes with a file's content, as far as size and time show. */
export interface FileInfo {
	size: number;
	/** Milliseconds since 1970, with fraction. */
	modified: number;
}

export const readEntries = (text: string): FolderEntry[] =>
	text === "" ? [] : text.split("/").map((entry) => ({ name: entry.slice(1), isFolder: entry[0] === "+" }));

function refuse(folder: string): never {
	throw new Error(`The folder "${folder}" can't be read`);
}

/** `onUnreadable` is told of folders that can't be read. Without it, the listing fails, as it would be taken for complete. */
export function readFileTree(
	{ names, values, unreadable }: FileTree,
	onUnreadable: (folder: string) => void = refuse,
): Map<string, FileInfo> {
	const found = new Map<string, FileInfo>();
	for (const folder of unreadable) {
		onUnreadable(folder);
	}
	for (const [index, name] of names === "" ? [] : names.split("//").entries()) {
		found.set(name, { size: values[index * 2]!, modified: values[index * 2 + 1]! });
	}
	return found;
}
