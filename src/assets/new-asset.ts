import { files, paths } from "desktop-shell/page";
import type { Scene } from "korvale";
import type { Editor } from "../editor/main.tsx";
import { freeNames } from "../project/moves/move-assets.ts";
import { findAvailableFilename } from "../tools/fs.ts";
import { getFirstExtension } from "./index.ts";

/**
 * Writes an asset of a kind under the first free name in a folder of the project, and selects it there. `write` gets its path, where no
 * file exists yet.
 */
export async function createAsset(
	editor: Editor,
	folder: string,
	name: string,
	kind: string,
	write: (path: string) => Promise<void>,
): Promise<string> {
	const path = paths.join(folder, await findAvailableFilename(folder, name, getFirstExtension(kind)));
	await freeNames(editor, [paths.relative(paths.dirname(editor.state.projectPath!), path)]); // the folder is one of a project
	await write(path);
	await editor.layout.assets.refreshItems();
	editor.layout.assets.setSelectedFile(path);
	return path;
}

/** Describes an object that is only created to be serialized, and disposed right away. */
export function describeNew<T extends { dispose(): void }, R>(editor: Editor, make: (scene: Scene) => T, describe: (object: T) => R): R {
	const { scene } = editor.layout.preview;
	if (!scene) {
		throw new Error("the viewport is not ready yet");
	}
	const object = make(scene);
	try {
		return describe(object);
	} finally {
		object.dispose();
	}
}

export const toJson = (content: unknown): string => JSON.stringify(content, null, "\t");

export const createJsonAsset = (editor: Editor, folder: string, name: string, kind: string, content: unknown): Promise<string> =>
	createAsset(editor, folder, name, kind, (path) => files.write(path, toJson(content)));
