import { type FileInfo, files, paths } from "desktop-shell/page";
import { consolePanel } from "../tools/console-lines.ts";
import { ifMissing } from "../tools/reason.ts";

/** Folders in which nobody can look. */
const unreadable = new Set<string>();

/**
 * All files below a folder, by their names in it. None for a folder that is missing. Leaves out what lies in folders that can't be read:
 * whoever removes what is gone must ask `mayBeUnread`.
 */
export const listFiles = (folder: string): Promise<Map<string, FileInfo>> =>
	files
		.listTree(folder, [], (name) => {
			const path = paths.join(folder, name);
			if (!unreadable.has(path)) {
				unreadable.add(path);
				consolePanel.warn(`The folder "${path}" can't be read, so what lies in it is left out. Its name or its permissions may be wrong.`);
			}
		})
		.catch(ifMissing(new Map()));

/** Whether `listFiles` may have left out something there. */
export const mayBeUnread = (path: string): boolean =>
	[...unreadable].some((folder) => folder === path || paths.isInside(folder, path) || paths.isInside(path, folder));
