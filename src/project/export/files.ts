import { type FileInfo, files, paths } from "desktop-shell/page";
import type { ExportFiles } from "korvale-editor-cli";
import { ifMissing } from "../../tools/reason.ts";

/** The cache with the state of each file at the last export. */
export const exportCachePath = (projectFolder: string): string => paths.join(projectFolder, "assets/.export-cache.json");

/** None for a folder that is missing. */
export const listFiles = (folder: string): Promise<Map<string, FileInfo>> => files.listTree(folder).catch(ifMissing(new Map()));

/** How files are named after objects. Ids come from files, too, and must not lead elsewhere. */
export const nameOfId = (id: string): string => id.replace(/[^\w.() -]/g, "_").replace(/^\./, "_");

export const exportFiles: ExportFiles = { ...files, listTree: listFiles };
