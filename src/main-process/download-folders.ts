import { readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ShellWindow } from "desktop-shell/main";
import type { Application } from "./application.ts";

// The folders outside of the project where the user has allowed downloads. Stored here, because code of a project could change
// what a page stores.

const fileOf = ({ shell }: Application) => join(shell.profileFolder, "download-folders.json");

async function readAllowed(application: Application): Promise<string[]> {
	try {
		const stored: unknown = JSON.parse(await readFile(fileOf(application), "utf8"));
		return Array.isArray(stored) ? stored.filter((folder) => typeof folder === "string") : [];
	} catch {
		return []; // nothing has been allowed yet
	}
}

async function remember(application: Application, folders: string[]): Promise<void> {
	const file = fileOf(application);
	await writeFile(`${file}.part`, JSON.stringify(folders), { mode: 0o600 });
	await rename(`${file}.part`, file);
}

async function ask({ shell }: Application, folder: string): Promise<boolean> {
	const button = await shell.showMessageBox({
		kind: "question",
		title: "Download folder",
		message: `Assets will be written to "${folder}", which is outside the project. Allow this from now on?`,
		buttons: ["Allow", "Cancel"],
	});
	return button === 0;
}

/** Whether the window may write its downloads there. */
export async function allowDownloads(application: Application, window: ShellWindow, folder: string, mayAsk: boolean): Promise<boolean> {
	const { path, right } = await window.resolvePath(folder);
	if (right === "project") {
		return true;
	}
	const allowed = await readAllowed(application);
	const isKnown = allowed.includes(path);
	if (!isKnown && !right && !(mayAsk && (await ask(application, path)))) {
		return false;
	}
	if (!isKnown) {
		await remember(application, [...allowed, path]);
	}
	await window.allowFolder(path);
	return true;
}
