import { paths } from "desktop-shell/page";
import { Observable } from "korvale/observable";
import { isNewlyTrusted, isProjectTrusted, trustProject } from "../../tools/project-trust.ts";
import { askMainProcess } from "../../tools/window-messages.ts";
import { showConfirm } from "../../ui/dialog.tsx";

/** Notified with the folder of a project to which the user has just said yes. */
export const onProjectTrustedObservable = new Observable<string>();

/** Prepares the project to run. Absent once that is done. */
let prepare: (() => Promise<void>) | null = null;

/** `next` runs as soon as the user trusts the project, before `askForTrust` resolves. */
export function prepareOnceTrusted(next: typeof prepare): void {
	prepare = next;
}

/** Questions that the user has not answered yet, by folder. */
const open = new Map<string, Promise<boolean>>();

/**
 * Asks whether a project may run programs, unless it was created here or is trusted already. Calls during the question get the
 * same answer, later ones ask again.
 */
export async function askForTrust(projectFolder: string): Promise<boolean> {
	if (await isProjectTrusted(projectFolder)) {
		return true;
	}
	const question = open.get(projectFolder) ?? ask(projectFolder).finally(() => open.delete(projectFolder));
	open.set(projectFolder, question);
	return question;
}

async function ask(projectFolder: string): Promise<boolean> {
	const isTrusted = await showConfirm(
		`Do you trust the project "${paths.basename(projectFolder)}"?`,
		"Installing its packages, its plug-ins and its scripts run programs on this computer. Until you trust the project, you can edit its scenes, but not play them.",
		{ confirmText: "Trust project", cancelText: "Not now", isUnexpected: true },
	);
	if (isTrusted) {
		await trustProject(projectFolder);
		await beginToTrust(projectFolder);
	}
	return isTrusted;
}

async function beginToTrust(projectFolder: string): Promise<void> {
	await askMainProcess("main:trust-project", projectFolder);
	onProjectTrustedObservable.notify(projectFolder);
	const next = prepare;
	prepare = null;
	await next?.();
}

/** If the user trusts a project in one window, all other windows with this project follow. */
export function followTrust(getProjectFile: () => string | null): void {
	window.addEventListener("storage", async (event) => {
		const path = getProjectFile();
		if (path && (await isNewlyTrusted(event, paths.dirname(path)))) {
			await beginToTrust(paths.dirname(path));
		}
	});
}
