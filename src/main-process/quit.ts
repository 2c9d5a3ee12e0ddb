import type { Application } from "./application.ts";
import { askAboutUnsavedWork } from "./windows/close-question.ts";
import { waitForSave } from "./windows/running-saves.ts";

/** Closes the editor windows one after the other, each with its question. Stops at the first refusal; closed windows stay closed. */
export async function quitApplication(application: Application): Promise<void> {
	application.shouldAppQuit = true;
	if (!(await closeAll(application))) {
		application.shouldAppQuit = false;
		return;
	}
	await Promise.all(application.shell.windows().map(waitForSave));
	await application.shell.quit();
	process.exit(0);
}

async function closeAll({ shell, editorWindows }: Application): Promise<boolean> {
	// Windows of single assets are asked first, but stay open until the end, because the user may still cancel.
	for (const window of shell.windows().filter((window) => !editorWindows.includes(window))) {
		if ((await askAboutUnsavedWork(window)) === false) {
			return false;
		}
	}
	for (const window of [...editorWindows]) {
		if (!(await window.close())) {
			return false;
		}
	}
	return true;
}
