import { type FileInfo, files } from "desktop-shell/page";
import { ifMissing } from "../../tools/reason.ts";

/** None for a folder that is missing. */
export const listFiles = (folder: string): Promise<Map<string, FileInfo>> => files.listTree(folder).catch(ifMissing(new Map()));

/** How files are named after objects. Ids come from files, too, and must not lead elsewhere. */
export const nameOfId = (id: string): string => id.replace(/[^\w.() -]/g, "_").replace(/^\./, "_");
