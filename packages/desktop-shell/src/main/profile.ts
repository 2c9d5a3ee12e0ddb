import { accessSync, constants, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "./browser/find-browser.ts";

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

/** A browser that came as a snap sees only its own part of the home folder. Ubuntu's package is one in disguise. */
const isSnap = (program: string) =>
	program.startsWith("/snap/") || (program === "/usr/bin/chromium-browser" && existsSync("/snap/bin/chromium"));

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
export function removeServiceWorkers(profileFolder: string): void {
	for (const name of ["Database", "ScriptCache"]) {
		rmSync(join(profileFolder, "Default/Service Worker", name), { recursive: true, force: true });
	}
}

/** Where the browser keeps the local storage of all windows. */
export function prepareProfileFolder(name: string, given?: string): string {
	const snapFolder = isSnap(findBrowser()) ? join(homedir(), "snap/chromium/common") : undefined;
	const data = snapFolder ?? dataFolders[process.platform]?.() ?? (process.env.XDG_CONFIG_HOME || join(homedir(), ".config"));
	const folder = process.env.KORVALE_PROFILE || given || join(data, name);
	mkdirSync(folder, { recursive: true, mode: 0o700 });
	putAsideForeignFiles(folder);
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
	return folder;
}
