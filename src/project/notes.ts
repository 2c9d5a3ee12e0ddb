import { files, paths } from "desktop-shell/page";
import { temporaryDirectoryName } from "../tools/project.ts";
import { ifMissing, ignoreRefusal } from "../tools/reason.ts";

// What the editor remembers of a project in this copy of it alone. Git doesn't share these files.

const getPath = (projectFolder: string, name: string) => paths.join(projectFolder, temporaryDirectoryName, `${name}.json`);

/** Null if there is none, or it is damaged. */
export const readNote = <T>(projectFolder: string, name: string): Promise<T | null> =>
	files.readJson<T>(getPath(projectFolder, name)).catch(() => null);

export async function writeNote(projectFolder: string, name: string, note: unknown): Promise<void> {
	const path = getPath(projectFolder, name);
	const text = JSON.stringify(note);
	if ((await files.readText(path).catch(() => "")) !== text) {
		await files
			.createFolder(paths.dirname(path))
			.then(() => files.write(path, text))
			.catch(ignoreRefusal);
	}
}

export const removeNote = (projectFolder: string, name: string): Promise<void> =>
	files.remove(getPath(projectFolder, name)).catch(ifMissing(undefined));
