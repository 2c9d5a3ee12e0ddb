/**
 * What pages of the application can use in addition to the browser: files, dialogs, processes, terminals, their own window. Paths
 * are absolute, with "/" as separator. All promises reject with an error that names the file. The module can also be loaded in
 * other pages, in tests and in workers, where only calling its functions fails.
 */
import { bootstrap } from "./bootstrap.ts";
import { installFileUrls } from "./file-urls.ts";
import { followMenu, installKeys } from "./keys.ts";
import { backUpStorage } from "./storage-backup.ts";
import { guardClose, keepPage, reportWindowLife } from "./window-life.ts";

if (bootstrap) {
	installFileUrls();
	followMenu();
	installKeys(window);
	backUpStorage();
	reportWindowLife();
	guardClose();
	keepPage(window);
}

export type { DialogOptions, FileStat, FolderEntry, GlobOptions, ImageInfo, RunOptions, RunResult, WatchOptions } from "../messages.ts";
export { archives, digests, images } from "./bytes.ts";
export type { FileInfo } from "./file-tree.ts";
export { installFileUrls } from "./file-urls.ts";
export { files } from "./files.ts";
export { adoptFrame } from "./frames.ts";
export { nameOfKey } from "./keys.ts";
export { listenIn, type PageWindow } from "./listen-in.ts";
export { modules } from "./modules/index.ts";
export * as paths from "./paths.ts";
export { processes } from "./processes.ts";
export { type ServerAnswer, type ServerRequest, servers } from "./servers.ts";
export { application, currentWindow, dialogs, messages, secrets, system } from "./system.ts";
export { type Terminal, terminals } from "./terminals.ts";
export { watchers } from "./watchers.ts";
export { type ShellWorker, workers } from "./workers.ts";
