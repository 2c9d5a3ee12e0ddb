import { accessSync, constants, copyFileSync, existsSync, mkdirSync, renameSync, rmSync, statfsSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { findBrowser, isSnap } from "./browser/find-browser.ts";
import { isPrivateFolder } from "./private-folder.ts";
import { settingsName } from "./storage-backup.ts";

const dataFolders: Partial<Record<NodeJS.Platform, () => string>> = {
	win32: () => process.env.LOCALAPPDATA ?? join(homedir(), "AppData/Local"),
	darwin: () => join(homedir(), "Library/Application Support"),
};

/** What a browser offers on web pages doesn't belong in an application: saving passwords, filling in, translating. */
const preferences = {
	autofill: { profile_enabled: false, credit_card_enabled: false },
	credentials_enable_service: false,
	profile: { password_manager_enabled: false },
	translate: { enabled: false },
};

/** Files that the browser writes anew at each start. */
const telling = ["Local State", "Default/Preferences", "Default/Local Storage/leveldb/CURRENT"];

/**
 * After a start as another user the browser can't open its own files any more, and would keep nothing. It begins anew
 * beside them; the settings come back from the main process's copy.
 */
function putAsideForeignFiles(folder: string): void {
	const isForeign = (name: string) => {
		try {
			accessSync(join(folder, name), constants.R_OK | constants.W_OK);
			return false;
		} catch (error) {
			return (error as NodeJS.ErrnoException).code === "EACCES";
		}
	};
	if (!telling.some(isForeign)) {
		return;
	}
	try {
		rmSync(join(folder, "Local State"), { force: true });
		renameSync(join(folder, "Default"), join(folder, `Default of another user ${Date.now()}`));
	} catch {
		throw new Error(`The folder ${folder} belongs to another user. Give it back with: sudo chown -R "$USER" "${folder}"`);
	}
}

/**
 * A service worker of a game answers for all windows, which then show the game. Earlier versions let games have one. What a game has
 * stored in caches lies beside it, and stays.
 */
function removeServiceWorkers(profileFolder: string): void {
	for (const name of ["Database", "ScriptCache"]) {
		rmSync(join(profileFolder, "Default/Service Worker", name), { recursive: true, force: true });
	}
}

export interface Profile {
	/** The browser's, with its locks and this application's socket: on a disk of this computer. */
	profileFolder: string;
	/** The user's, wherever they sit. Usually the same. */
	settingsFolder: string;
}

/** Types of Linux's disks: NFS, three of Windows' servers, AFS, 9P, Ceph and Lustre. */
const networkDisks = [0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x5346414f, 0x01021997, 0x00c36400, 0x0bd00bd0];

const isOnNetwork = (folder: string) => networkDisks.includes(statfsSync(folder).type >>> 0);

const prepareFolder = (folder: string) => mkdirSync(folder, { recursive: true, mode: 0o700 });

/**
 * Browsers at two computers would take each other's locks in one folder for left-over ones, and Windows' servers know no sockets. So a
 * home folder on the network only has the settings.
 */
function chooseFolders(name: string, isInSnap: boolean): Profile {
	const home = join(dataFolders[process.platform]?.() ?? (process.env.XDG_CONFIG_HOME || join(homedir(), ".config")), name);
	const inSnap = join(homedir(), "snap/chromium/common", name);
	const [folder, other] = isInSnap ? [inSnap, home] : [home, inSnap];
	const settings = join(other, settingsName);
	if (prepareFolder(folder) && existsSync(settings)) {
		// The user has another browser now.
		copyFileSync(settings, join(folder, settingsName));
	}
	if (process.platform === "win32" && process.env.APPDATA) {
		return { profileFolder: folder, settingsFolder: join(process.env.APPDATA, name) };
	}
	if (process.platform !== "linux" || folder === inSnap || !isOnNetwork(folder)) {
		return { profileFolder: folder, settingsFolder: folder };
	}
	const local = `/var/tmp/${name}-${process.getuid?.()}`;
	prepareFolder(local);
	if (!isPrivateFolder(local)) {
		throw new Error("it belongs to another user");
	}
	return { profileFolder: local, settingsFolder: folder };
}

/** Where the browser keeps the local storage of all windows, and where its copy lies. */
export function prepareProfile(name: string, given?: string): Profile {
	const own = process.env.KORVALE_PROFILE || given;
	const isInSnap = isSnap(findBrowser());
	try {
		const profile = own ? { profileFolder: own, settingsFolder: own } : chooseFolders(name, isInSnap);
		for (const folder of Object.values(profile)) {
			prepareFolder(folder);
			accessSync(folder, constants.W_OK);
		}
		return profile;
	} catch (error) {
		const reason = error instanceof Error ? error.message : error;
		throw new Error(`There is no place for the settings (${reason}). Name a folder that you can change in KORVALE_PROFILE.`);
	}
}

/** One for each browser. */
export function prepareBrowserFolder(folder: string): void {
	prepareFolder(folder);
	putAsideForeignFiles(folder);
	removeServiceWorkers(folder);
	mkdirSync(join(folder, "Default"), { recursive: true, mode: 0o700 });
	const file = join(folder, "Default", "Preferences");
	if (!existsSync(file)) {
		try {
			writeFileSync(file, JSON.stringify(preferences), { mode: 0o600 });
		} catch {
			// On a full disk the browser starts without them. The next start tries again.
			rmSync(file, { force: true });
		}
	}
}
