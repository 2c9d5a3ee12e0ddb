import { files } from "desktop-shell/page";
import { trustedKey } from "./local-keys.ts";
import { askMainProcess } from "./window-messages.ts";

// A project can run programs: install scripts, plug-ins, its own scripts. Until the user trusts it, it only shows its
// scenes. The answer is kept on this computer, never in the project, and for its folder, wherever links lead to it.

function readTrusted(getText = () => localStorage.getItem(trustedKey)): string[] {
	try {
		const stored: unknown = JSON.parse(getText() ?? "[]");
		return Array.isArray(stored) ? stored.filter((folder) => typeof folder === "string") : [];
	} catch {
		return [];
	}
}

export async function isProjectTrusted(projectFolder: string): Promise<boolean> {
	return readTrusted().includes(await files.realPath(projectFolder));
}

/** Whether the user has just said yes in another window. */
export async function isNewlyTrusted({ key, oldValue, newValue }: StorageEvent, projectFolder: string): Promise<boolean> {
	const folder = await files.realPath(projectFolder);
	return key === trustedKey && readTrusted(() => newValue).includes(folder) && !readTrusted(() => oldValue).includes(folder);
}

/** Call this before any file of a project is read, since the main process restricts untrusted projects. */
export async function announceTrust(projectFolder: string): Promise<void> {
	if (await isProjectTrusted(projectFolder)) {
		await askMainProcess("main:trust-project", projectFolder);
	}
}

/** The user said yes, or made the project here. */
export async function trustProject(projectFolder: string): Promise<void> {
	const folder = await files.realPath(projectFolder);
	const others = readTrusted().filter((known) => known !== folder);
	try {
		localStorage.setItem(trustedKey, JSON.stringify([...others, folder]));
	} catch (error) {
		// The answer holds for this window.
		console.error("Failed to remember the trusted project.", error);
	}
}
