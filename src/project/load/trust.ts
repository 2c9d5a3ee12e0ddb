import { paths } from "desktop-shell/page";
import { Observable } from "korvale/observable";
import { isNewlyTrusted, isProjectTrusted, trustProject } from "../../tools/project-trust.ts";
import { askMainProcess } from "../../tools/window-messages.ts";
import { showConfirm } from "../../ui/dialog.tsx";

/** Notified with the folder of a project to which the user has just said yes. */
export const onProjectTrustedObservable = new Observable<string>();

/** What the window still has to do before anything of its project can run. */
let prepare: (() => Promise<void>) | null = null;

/** `next` runs when the user trusts the project, before the action for which the question was asked. */
export function prepareOnceTrusted(next: typeof prepare): void {
	prepare = next;
}

/** Questions that the user has not answered yet, by folder. */
const open = new Map<string, Promise<boolean>>();

/**
 * Asks for each project that was not made here whether it may run programs. A no holds until something wants to run. Requests
 * that come while the user is being asked get the same answer.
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
		{ confirmText: "Trust project", cancelText: "Not now" },
	);
	if (isTrusted) {
		await trustProject(projectFolder);
		await beginToTrust(projectFolder);
	}
	return isTrusted;
}

async function beginToTrust(projectFolder: string): Promise<void> {
	await askMainProcess("main:trust-project");
	onProjectTrustedObservable.notify(projectFolder);
	const next = prepare;
	prepare = null;
	await next?.();
}

/** A project can be open in several windows. A yes in one of them holds for all. */
export function followTrust(getProjectFile: () => string | null): void {
	window.addEventListener("storage", async (event) => {
		const path = getProjectFile();
		if (path && (await isNewlyTrusted(event, paths.dirname(path)))) {
			await beginToTrust(paths.dirname(path));
		}
	});
}
