import { files, paths } from "desktop-shell/page";
import { clearInterval, setInterval, setTimeout } from "../tools/load-time-timers.ts";
import { getProfileId } from "../tools/local-storage.ts";
import { isMissing } from "../tools/reason.ts";

/** Lies in the scene folder as long as somebody reads or writes it. Hidden, so that no reader looks into it. */
export const lockFileName = ".in-use";

/** How often a mark is renewed, and how long one may stay as it is until its application counts as ended. */
const renewal = 1000;
const silenceTimeout = 4000;
/** A large scene may take this long to load. */
const patience = 60_000;

/**
 * Only one load or save of a scene folder runs at a time, whichever windows and applications they run in: two saves at once would
 * mix their files, and a load would read half of a save.
 */
export async function withSceneLock<T>(scenePath: string, work: () => Promise<T>): Promise<T> {
	const folder = await files.realPath(scenePath);
	const existed = await files.exists(folder);
	// The browser releases the lock of a window that closes or crashes. It knows only the windows of its own profile.
	return navigator.locks.request(`scene folder ${folder}`, async () => {
		const release = await markAsUsed(folder, existed);
		try {
			return await work();
		} finally {
			await release();
		}
	});
}

/** Lets scene folders move once nobody reads or writes them any more. Their marks would go along, so they have none meanwhile. */
export async function whileUnused<T>(scenePaths: readonly string[], move: () => Promise<T>): Promise<T> {
	const folders = new Set(await Promise.all(scenePaths.map((path) => files.realPath(path))));
	const lockNext = async ([folder, ...others]: readonly string[]): Promise<T> => {
		if (folder === undefined) {
			return move();
		}
		return navigator.locks.request(`scene folder ${folder}`, async () => {
			const release = await markAsUsed(folder);
			await release();
			return lockNext(others);
		});
	};
	// Each once, as links can lead to the same one, and in one order everywhere: a move would otherwise wait for itself or for another.
	return lockNext([...folders].sort());
}

async function markAsUsed(folder: string, existed = true): Promise<() => Promise<void>> {
	const path = paths.join(folder, lockFileName);
	const content = `${getProfileId()} ${crypto.randomUUID()}`;
	for (const end = Date.now() + patience; !(await tryClaim(path, content, existed)); ) {
		if (!(await removeLeftOver(path)) && Date.now() > end) {
			throw new Error(`Another application is using "${folder}". Try again when it is done.`);
		}
	}
	let renewing = Promise.resolve();
	const timer = setInterval(() => {
		renewing = renew(path, content).catch(() => clearInterval(timer));
	}, renewal);
	return async () => {
		clearInterval(timer);
		await renewing;
		await files.remove(path).catch(() => {}); // the next editor sees that nobody renews it
	};
}

/** Somebody may have taken it away, from a machine that slept. */
async function renew(path: string, content: string) {
	if ((await files.readText(path)) !== content) {
		throw new Error("Another window is using the scene folder.");
	}
	await files.write(path, content);
}

/**
 * If nothing can be written there, no other program can write either. But a folder that has moved while its lock was awaited must not
 * be created again.
 */
const tryClaim = (path: string, content: string, existed: boolean) =>
	files.claim(path, content).catch((error) => {
		if (existed && isMissing(error)) {
			throw new Error(`there is no "${paths.dirname(path)}" any more`);
		}
		return true;
	});

/** False when somebody is still at it. */
async function removeLeftOver(path: string): Promise<boolean> {
	const read = () => files.readText(path).catch(() => null);
	const found = await read();
	// No other window of this profile holds the lock now. Other applications show that they live.
	const isLeftOver = found?.startsWith(getProfileId()) || (found !== null && !(await isRenewed(path)));
	if (!isLeftOver) {
		return found === null;
	}
	// Somebody else may have found the same, and hold the lock by now.
	const aside = `${path}-${crypto.randomUUID()}`;
	await files.rename(path, aside).catch(() => {});
	const taken = await files.readText(aside).catch(() => null);
	if (taken !== null && taken !== found) {
		await files.rename(aside, path);
		return false;
	}
	await files.remove(aside).catch(() => {});
	return true;
}

async function isRenewed(path: string): Promise<boolean> {
	const first = await files.stat(path);
	for (const end = Date.now() + silenceTimeout; Date.now() < end; ) {
		await new Promise((resolve) => setTimeout(resolve, 50));
		const status = await files.stat(path);
		if (status?.modified !== first?.modified) {
			return true;
		}
	}
	return false;
}
