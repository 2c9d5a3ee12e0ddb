import type { SceneLoading } from "./scene-file-kind.ts";

// Large arrays of numbers lie in binary files beside the records that name them.

export const isDataFile = (name: string): boolean => /\.korvalebinary\w+$/.test(name);

/** Looked up in the folder being read: a scene folder that was moved or copied still has its data. */
export const getDataName = (folder: string, path: string): string => `${folder}/${path.slice(path.lastIndexOf("/") + 1)}`;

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
