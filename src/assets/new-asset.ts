import { files, paths } from "desktop-shell/page";
import type { Editor } from "../editor/main.tsx";
import { freeNames } from "../project/moves/move-assets.ts";
import { findAvailableFilename } from "../tools/fs.ts";

/** Writes an asset under the first free name in a folder of the project. `write` gets its path, which nothing has yet. */
export async function createAsset(
	editor: Editor,
	folder: string,
	name: string,
	extension: string,
	write: (path: string) => Promise<void>,
): Promise<string> {
	const path = paths.join(folder, await findAvailableFilename(folder, name, extension));
	await freeNames(editor, [paths.relative(paths.dirname(editor.state.projectPath!), path)]); // the folder is one of a project
	await write(path);
	return path;
}

export const toJson = (content: unknown): string => JSON.stringify(content, null, "\t");

export const createJsonAsset = (editor: Editor, folder: string, name: string, extension: string, content: unknown): Promise<string> =>
	createAsset(editor, folder, name, extension, (path) => files.write(path, toJson(content)));
