// URLs that both sides of the shell know. Any other path is a file of this machine.

export const linkPath = "/~shell/link";
export const requestPath = "/~shell/request";
export const writePath = "/~shell/write";
export const storagePath = "/~shell/storage";

/** Header of a page's own requests: "<window id>.<secret>". */
export const windowHeader = "x-shell-window";

/** What the main process leaves in a window's page before its first script runs. The page's link takes it away. */
export const bootstrapGlobal = "__shellWindow";

/** Functions of a window's page that wait for the end of its present turn of the event loop. */
export const pendingMicrotasks = "__shellTurns";

/** What a window's page wants to be run when a script of it was ended. */
export const loopEnded = "__shellLoopEnded";

/** Larger files are read as a stream over HTTP; those written piece by piece go through the link in chunks of this size. */
export const largeFile = 2 * 1024 * 1024;

/** What one frame of the link may hold. */
export const maxFrame = 512 * 1024 * 1024;

/** "/home/u/50% #1.png" → a URL that leads to exactly this file. Windows paths get a leading "/". */
export function fileUrl(path: string): string {
	const rooted = path.startsWith("/") ? path : `/${path}`;
	return rooted.split("/").map(encodeURIComponent).join("/");
}
