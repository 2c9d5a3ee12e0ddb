import type { SceneLoading } from "./scene-file-kind.ts";

// Large arrays of numbers lie in binary files beside the records that name them.

export const isDataFile = (name: string): boolean => /\.korvalebinary\w+$/.test(name);

/** Looked up in the folder being read: a scene folder that was moved or copied still has its data. */
export const getDataName = (folder: string, path: string): string => `${folder}/${path.slice(path.lastIndexOf("/") + 1)}`;

/** Where a record says that an array begins in its file, in bytes, and how many numbers it has. */
export interface StoredArray {
	offset: number;
	count: number;
}

/**
 * Where the last of these arrays ends, in bytes. They follow each other without gaps. NaN if they don't: then a value is damaged, and
 * a save, which lays the arrays out anew, would no longer match the file.
 */
export function findDataEnd(arrays: readonly StoredArray[]): number {
	const inOrder = [...arrays].sort((a, b) => a.offset - b.offset || a.count - b.count);
	return inOrder.reduce((end, { offset, count }) => (offset === end ? end + 4 * count : Number.NaN), 0);
}

/** Git LFS leaves a short text in place of a large file, until that is downloaded. */
const lfsPointer = "version https://git-lfs.github.com/spec/";

export const isLfsPointer = (text: string): boolean => text.length < 1024 && text.startsWith(lfsPointer);

/** Brings these files. Every message that one is missing names it. */
export const lfsCommand = "git lfs pull";

/** Why data doesn't fit with the record that names it. */
export const createMismatchError = (name: string, owner: string, content: Uint8Array): Error =>
	new TextDecoder().decode(content.subarray(0, lfsPointer.length)) === lfsPointer
		? new Error(`"${name}" is still in Git LFS. Get it with "${lfsCommand}" in a clone of the project: GitHub's ZIP files lack it`)
		: new Error(`"${name}" was cut off, or is of another version than ${owner}, as after a merge. Take both from the same one`);

/** Fails if one of the files is missing. */
export async function readData(names: readonly string[], loading: SceneLoading): Promise<Uint8Array[]> {
	const contents: Uint8Array[] = [];
	for await (const { content } of loading.read(names)) {
		if (content instanceof Error) {
			throw content;
		}
		contents.push(content);
	}
	return contents;
}
