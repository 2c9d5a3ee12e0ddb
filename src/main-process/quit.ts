import type { Application } from "./application.ts";

/** Closes the editor windows one after the other, each with its question. The first refusal ends it; nothing is reopened. */
export async function quitApplication(application: Application): Promise<void> {
	application.shouldAppQuit = true;
	for (const window of [...application.editorWindows]) {
		if (!(await window.close())) {
			application.shouldAppQuit = false;
			return;
		}
	}
	await application.shell.quit();
	process.exit(0);
}
