import { setImmediate } from "node:timers/promises";
import type { Application } from "./application.ts";
import { quitApplication } from "./quit.ts";
import { waitForSave } from "./windows/running-saves.ts";

/** Ends the application with its last window, except on macOS, and with its browser. */
export function endWithTheWindows(application: Application): void {
	const { shell } = application;
	const quit = async () => {
		await shell.quit();
		process.exit(0);
	};
	shell.on("all-windows-closed", async () => {
		// Other listeners of the window's "closed" may open the next window first: a project that is being opened, or the
		// dashboard.
		await setImmediate();
		const isWindowComing = application.openedProjects.length > 0 || application.dashboard !== null;
		if (process.platform !== "darwin" && !isWindowComing) {
			await quit();
		}
	});
	shell.on("quit-requested", () => quitApplication(application));
	shell.on("browser-gone", () => {
		console.error("The application exits, because its browser was closed or has crashed.");
		process.exit(1);
	});
	// A process that is terminated from outside can't ask questions, as there may be nobody to answer.
	const quitAfterSaves = async () => {
		await Promise.all(shell.windows().map(waitForSave));
		await quit();
	};
	for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
		process.once(signal, quitAfterSaves);
	}
}
