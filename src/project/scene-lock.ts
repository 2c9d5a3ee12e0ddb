import { files, paths } from "desktop-shell/page";
import { getProfileId } from "../tools/local-storage.ts";
import { isMissing, isRefused } from "../tools/reason.ts";

/**
 * A file in the scene folder while an application reads or writes the scene. It is hidden, so that it isn't taken for a part of
 * the scene.
 */
export const lockFileName = ".in-use";

/** Milliseconds after which an application writes its lock file again, and after which a lock file that wasn't written again is ignored. */
const renewal = 1000;
const silenceTimeout = 4000;
/** The longest time to wait for a lock: large scenes take long to load. */
const patience = 60_000;

/**
 * Only one load or save of a scene folder runs at a time, whichever windows and applications they run in: two saves at once would
 * mix their files, and a load would read half of a save.
 */
export async function withSceneLock<T>(scenePath: string, work: () => Promise<T>): Promise<T> {
	const folder = await files.realPath(scenePath);
	// The browser releases the lock of a window that closes or crashes. It knows only the windows of its own profile.
	return navigator.locks.request(`scene folder ${folder}`, async () => {
		const release = await markAsUsed(folder);
		try {
			return await work();
		} finally {
			await release();
		}
	});
}

/**
 * Moves scene folders while no window or application reads or writes them. During the move, there are no lock files, since these
 * would be moved as well.
 */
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
	// Without duplicates, which file-system links can cause, and in a fixed order: otherwise two moves could wait for each other.
	return lockNext([...folders].sort());
}

async function markAsUsed(folder: string): Promise<() => Promise<void>> {
	const path = paths.join(folder, lockFileName);
	const content = `${getProfileId()} ${crypto.randomUUID()}`;
	// If the folder can't be written, no lock is needed.
	const tryClaim = () => files.claim(path, content).catch(() => true);
	for (const end = Date.now() + patience; !(await tryClaim()); ) {
		const isRemoved = await removeLeftOver(path);
		if (isRemoved === null && !(await canWriteIn(folder))) {
			return async () => {};
		}
		if (!isRemoved && Date.now() > end) {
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

/** Fails if another application has taken the lock, as happens when this computer was asleep. */
async function renew(path: string, content: string) {
	if ((await files.readText(path)) !== content) {
		throw new Error("Another window is using the scene folder.");
	}
	await files.write(path, content);
}

/** False in folders that the user can only read. */
export async function canWriteIn(folder: string): Promise<boolean> {
	const path = paths.join(folder, `${lockFileName}-${crypto.randomUUID()}`);
	try {
		await files.claim(path, "");
	} catch (error) {
		return !isRefused(error);
	}
	await files.remove(path).catch(() => {}); // nobody takes it for a lock
	return true;
}

/** Removes the lock file of an application that has ended. False if the application is still running, null if it can't be removed. */
async function removeLeftOver(path: string): Promise<boolean | null> {
	const holder = await files.readText(path).catch(() => null);
	// The browser has already waited for the other windows of this profile. Other applications renew their lock files.
	const isLeftOver = holder?.startsWith(getProfileId()) || (holder !== null && !(await isRenewed(path)));
	if (!isLeftOver) {
		return holder === null;
	}
	// Another application may have removed it first, and created its own.
	const aside = `${path}-${crypto.randomUUID()}`;
	const isRefused = await files.rename(path, aside).then(
		() => false,
		(error) => !isMissing(error),
	);
	if (isRefused) {
		return null;
	}
	const taken = await files.readText(aside).catch(() => null);
	if (taken !== null && taken !== holder) {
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
