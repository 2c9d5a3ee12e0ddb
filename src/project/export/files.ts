import { type FileInfo, files, paths } from "desktop-shell/page";
import type { ExportFiles } from "korvale-editor-cli";
import { isMissing } from "../../tools/reason.ts";

/** The cache with the state of each file at the last export. */
export const exportCachePath = (projectFolder: string): string => paths.join(projectFolder, "assets/.export-cache.json");

/** None for a folder that is missing. */
export async function listFiles(folder: string): Promise<Map<string, FileInfo>> {
	try {
		return await files.listTree(folder);
	} catch (error) {
		if (isMissing(error)) {
			return new Map();
		}
		throw error;
	}
}

/** How files are named after objects. Ids come from files, too, and must not lead elsewhere. */
export const nameOfId = (id: string): string => id.replace(/[^\w.() -]/g, "_").replace(/^\./, "_");

export const exportFiles: ExportFiles = { ...files, listTree: listFiles };
