import { files } from "desktop-shell/page";

/**
 * Loads and saves of a scene folder take turns, whichever windows they run in: two saves at once would mix their files,
 * and a load would read half of a save. The browser ends the turn of a window that closes or crashes.
 */
export async function takeTurn<T>(scenePath: string, work: () => Promise<T>): Promise<T> {
	const folder = await files.realPath(scenePath);
	return navigator.locks.request(`scene folder ${folder}`, work);
}
