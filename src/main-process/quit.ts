import type { ShellWindow } from "desktop-shell/main";
import type { Application } from "./application.ts";
import { askAboutUnsavedWork, confirmLoss } from "./windows/close-question.ts";
import { waitForSave } from "./windows/running-saves.ts";

/** Closes the editor windows one after the other, each with its question. Stops at the first refusal; closed windows stay closed. */
export const quitApplication = (application: Application): Promise<void> => quit(application, [...application.editorWindows]);

/** Only asks about unsaved work. */
export const quitUnlessUnsaved = (application: Application): Promise<void> => quit(application, []);

async function quit(application: Application, closedFirst: ShellWindow[]): Promise<void> {
	application.shouldAppQuit = true;
	if (await closeAll(application, closedFirst)) {
		await quitAfterSaves(application);
	}
	application.shouldAppQuit = false;
}

/** Asks nothing. */
export async function quitAfterSaves({ shell }: Application): Promise<void> {
	await Promise.all(shell.windows().map(waitForSave));
	await shell.quit();
	process.exit(0);
}

async function closeAll({ shell }: Application, closedFirst: ShellWindow[]): Promise<boolean> {
	// The others are asked first, but stay open until the end, because the user may still cancel.
	const others = shell.windows().filter((window) => !closedFirst.includes(window));
	const decided = new Set<ShellWindow>();
	const hanging = new Set<ShellWindow>();
	const askOthers = async () => {
		for (const window of others.filter((window) => !hanging.has(window))) {
			const answer = await askAboutUnsavedWork(window);
			if (answer === false || (answer === "silent" && !(await confirmLoss(shell, window)))) {
				return false;
			}
			if (answer === "silent") {
				hanging.add(window);
			}
			if (answer !== null) {
				decided.add(window);
			}
		}
		return true;
	};
	const closeFirst = async () => {
		for (const window of closedFirst) {
			if (!(await window.close())) {
				return false;
			}
		}
		return true;
	};
	// While the questions of some were open, somebody may have gone on working in others.
	const isConfirmed = (await askOthers()) && (await closeFirst()) && (await askOthers());
	if (!isConfirmed) {
		for (const window of decided) {
			window.send("window:stays");
		}
	}
	return isConfirmed;
}
