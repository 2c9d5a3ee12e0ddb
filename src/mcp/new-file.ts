import { files, paths } from "desktop-shell/page";
import type { EditorWindow } from "../editor/editor-window.ts";
import { freeNames } from "../project/moves/move-assets.ts";
import { getProjectFolder } from "./project.ts";

/** To be called before a new file is created there: files of the project may still refer by this path to a file that has moved away. */
export const freePath = (editor: EditorWindow, path: string): Promise<void> =>
	freeNames(editor, [paths.relative(getProjectFolder(), path)]);

/**
 * Writes a text to the first free name in a folder: "Wood.material", "Wood 1.material". Two calls at the same moment get
 * different names.
 */
export async function writeNewFile(
	editor: EditorWindow,
	folder: string,
	name: string,
	extension: string,
	content: string,
): Promise<string> {
	await files.createFolder(folder);
	for (let counter = 0; ; counter++) {
		const path = paths.join(folder, `${name}${counter ? ` ${counter}` : ""}${extension}`);
		await freePath(editor, path);
		if (await files.claim(path, content)) {
			return path;
		}
	}
}
