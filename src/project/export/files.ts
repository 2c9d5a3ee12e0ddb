import { type FileFacts, files } from "desktop-shell/page";
import type { ExportFiles } from "korvale-editor-cli";
import { isMissing } from "../scene-folder.ts";

/** None for a folder that is missing. */
export async function listFiles(folder: string): Promise<Map<string, FileFacts>> {
	try {
		return await files.listTree(folder);
	} catch (error) {
		if (isMissing(error)) {
			return new Map();
		}
		throw error;
	}
}

export const exportFiles: ExportFiles = { ...files, listTree: listFiles };
