import { files } from "desktop-shell/page";

/**
 * For what only one may do at a time in a project, whichever window asks: the next call with this name waits. The browser releases the
 * lock of a window that closes or crashes. Don't ask for a lock within its own `work`. `onWait` runs first if somebody else has it.
 */
export async function withProjectLock<T>(projectFolder: string, name: string, work: () => Promise<T>, onWait?: () => void): Promise<T> {
	// Links can give one folder several paths.
	const lock = `${name} in ${await files.realPath(projectFolder)}`;
	if (onWait) {
		const done = await navigator.locks.request(lock, { ifAvailable: true }, async (free) => free && { result: await work() });
		if (done) {
			return done.result;
		}
		onWait();
	}
	return navigator.locks.request(lock, work);
}
