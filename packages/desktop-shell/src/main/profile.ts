import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

const dataFolders: Partial<Record<NodeJS.Platform, () => string>> = {
	win32: () => process.env.LOCALAPPDATA ?? join(homedir(), "AppData/Local"),
	darwin: () => join(homedir(), "Library/Application Support"),
};

/** Where the browser keeps the local storage of all windows. */
export function prepareProfileFolder(name: string, given?: string): string {
	const data = dataFolders[process.platform]?.() ?? process.env.XDG_CONFIG_HOME ?? join(homedir(), ".config");
	const folder = process.env.KORVALE_PROFILE || given || join(data, name);
	mkdirSync(folder, { recursive: true, mode: 0o700 });
	return folder;
}
