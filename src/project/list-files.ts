import { type FileInfo, files, paths } from "desktop-shell/page";
import { consolePanel } from "../tools/console-lines.ts";
import { ifMissing } from "../tools/reason.ts";

/** Folders in which nobody can look. */
const unreadable = new Set<string>();

/**
 * All files below a folder, by their names in it. None for a folder that is missing. Leaves out what lies in folders that can't be read:
 * whoever removes what is gone must ask `mayBeUnread`.
 */
export const listFiles = (folder: string): Promise<Map<string, FileInfo>> => list(folder, []);

/** The same, but of each scene only what says that it is one: its objects may be a hundred thousand. */
export const listAssets = (folder: string): Promise<Map<string, FileInfo>> => list(folder, [".scene"]);

function list(folder: string, shallowExtensions: readonly string[]): Promise<Map<string, FileInfo>> {
	const tellUnreadable = (name: string) => {
		const path = paths.join(folder, name);
		if (!unreadable.has(path)) {
			unreadable.add(path);
			consolePanel.warn(`The folder "${path}" can't be read, so what lies in it is left out. Its name or its permissions may be wrong.`);
		}
	};
	return files.listTree(folder, [], tellUnreadable, shallowExtensions).catch(ifMissing(new Map()));
}

/** Installed packages, build output and games. */
const notOwn = /^(\.|(node_modules|dist|out|build|public)$)/;

/** The user's files in the whole project, by their names in it: scenes and materials may lie beside "assets". */
export async function listProjectFiles(projectFolder: string, listFolder = listFiles): Promise<Map<string, FileInfo>> {
	const found = new Map<string, FileInfo>();
	for (const { name, isFolder } of (await files.list(projectFolder)).filter(({ name }) => !notOwn.test(name))) {
		const path = paths.join(projectFolder, name);
		const inside = isFolder ? [...(await listFolder(path))].map(([file, info]) => [`${name}/${file}`, info] as const) : [];
		const info = isFolder ? null : await files.stat(path);
		for (const [file, facts] of info ? [[name, info] as const] : inside.filter(([file]) => !file.includes("/node_modules/"))) {
			found.set(file, facts);
		}
	}
	return found;
}

/** Whether `listFiles` may have left out something there. */
export const mayBeUnread = (path: string): boolean =>
	[...unreadable].some((folder) => folder === path || paths.isInside(folder, path) || paths.isInside(path, folder));
