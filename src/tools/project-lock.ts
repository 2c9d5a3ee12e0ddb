import { files } from "desktop-shell/page";

/**
 * For what only one may do at a time in a project, whichever window asks: the next call with this name waits. The browser releases the
 * lock of a window that closes or crashes. Don't ask for a lock within its own `work`.
 */
export async function withProjectLock<T>(projectFolder: string, name: string, work: () => Promise<T>): Promise<T> {
	// Links can give one folder several paths.
	return navigator.locks.request(`${name} in ${await files.realPath(projectFolder)}`, work);
}
