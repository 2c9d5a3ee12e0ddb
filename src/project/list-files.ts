import { type FileInfo, files } from "desktop-shell/page";
import { ifMissing } from "../tools/reason.ts";

/** All files below a folder, by their names in it. None for a folder that is missing. */
export const listFiles = (folder: string): Promise<Map<string, FileInfo>> => files.listTree(folder).catch(ifMissing(new Map()));
