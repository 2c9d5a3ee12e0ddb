import type { ShellWindow } from "desktop-shell/main";
import { editorWindowAddresses } from "../../tools/editor-windows.ts";
import type { Application } from "../application.ts";
import { setupEditorMenu } from "../editor-menu.ts";
import { askAboutUnsavedWork, confirmLoss } from "./close-question.ts";
import { openDevToolsWhenDebugging } from "./debugging.ts";
import { reviveLostPages } from "./lost-pages.ts";
import { forgetSavesOfLostPages, waitForSave } from "./running-saves.ts";

/** Windows that don't show anything yet, by what they are for. On slow computers, users double-click again. */
const coming = new Map<string, Promise<ShellWindow>>();

/** A window for one asset or scene. Its page is told what to show after every load, so a reload shows it again. */
export async function createCustomWindow(
	application: Application,
	indexPath: string,
	options: Record<string, unknown>,
	projectOf?: ShellWindow,
): Promise<ShellWindow | undefined> {
	if (!Object.values(editorWindowAddresses).includes(indexPath)) {
		return undefined;
	}
	const { shell, pages, shownProjects } = application;
	const purpose = JSON.stringify([projectOf?.id, indexPath, options]);
	const same = coming.get(purpose);
	if (same) {
		await (await same).focus();
		return same;
	}
	const forget = () => void coming.delete(purpose);
	const opening = shell.createWindow({ kind: "secondary", page: `${pages}/secondary.html`, width: 1280, height: 800, projectOf });
	coming.set(purpose, opening);
	const window = await opening.catch((error) => {
		forget();
		throw error;
	});
	for (const event of ["loaded", "crashed", "closed"] as const) {
		window.on(event, forget);
	}
	const project = projectOf && shownProjects.get(projectOf);
	if (project) {
		shownProjects.set(window, project);
	}
	// The dashboard may have installed its own menu, in which "Save" would do nothing.
	window.on("focused", () => setupEditorMenu(application));
	forgetSavesOfLostPages(window);
	reviveLostPages(window);
	window.onCloseRequest(async () => {
		const answer = await askAboutUnsavedWork(window);
		const isConfirmed = answer === "silent" ? await confirmLoss(shell, window) : answer !== false;
		if (isConfirmed) {
			await waitForSave(window);
		}
		return isConfirmed;
	});
	openDevToolsWhenDebugging(window);
	window.on("loaded", () => window.send("window:launch", `${shell.options.applicationFolder}/${indexPath}`, options));
	return window;
}
