// URLs that both sides of the shell use. Any other path is a file of this machine.

export const linkPath = "/~shell/link";
export const requestPath = "/~shell/request";
export const writePath = "/~shell/write";
export const storagePath = "/~shell/storage";

/** Header of a page's own requests: "<window id>.<secret>/<document>/<number of the request>". */
export const windowHeader = "x-shell-window";

/** The global in which the main process passes the bootstrap data to a page. The page removes it. */
export const bootstrapGlobal = "__shellWindow";

/** The global with the functions of a page that wait for the end of the current turn of the event loop. */
export const pendingMicrotasks = "__shellTurns";

/** The global function of a page that is called after a script was terminated. */
export const loopEnded = "__shellLoopEnded";

/** Bytes. Larger files are streamed over HTTP. Files that are written piece by piece are sent by the link in chunks of this size. */
export const largeFile = 2 * 1024 * 1024;

/** The maximum size of a frame of the link. */
export const maxFrame = 512 * 1024 * 1024;

/** "/home/u/50% #1.png" → a URL that leads to exactly this file. Windows paths get a leading "/". */
export function fileUrl(path: string): string {
	const rooted = path.startsWith("/") ? path : `/${path}`;
	return rooted.split("/").map(encodeURIComponent).join("/");
}
