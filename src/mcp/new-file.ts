import { files, paths } from "desktop-shell/page";

/**
 * Writes a text under the first free name in a folder: "Wood.material", "Wood 1.material". Two calls at the same moment take
 * two names.
 */
export async function writeNewFile(folder: string, name: string, extension: string, content: string): Promise<string> {
	await files.createFolder(folder);
	for (let counter = 0; ; counter++) {
		const path = paths.join(folder, `${name}${counter ? ` ${counter}` : ""}${extension}`);
		if (await files.claim(path, content)) {
			return path;
		}
	}
}
