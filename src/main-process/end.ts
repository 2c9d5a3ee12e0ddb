import { setImmediate } from "node:timers/promises";
import type { Application } from "./application.ts";
import { quitApplication } from "./quit.ts";
import { waitForSave } from "./windows/running-saves.ts";

/** The application ends with its last window, except on macOS, and with its browser. */
export function endWithTheWindows(application: Application): void {
	const { shell } = application;
	const quit = async () => {
		await shell.quit();
		process.exit(0);
	};
	shell.on("all-windows-closed", async () => {
		// The window's own "closed" comes first to whoever brings the next one: a project is opening, the dashboard returns.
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
	// Asked to end from outside, nobody may be there to answer questions.
	const quitAfterSaves = async () => {
		await Promise.all(shell.windows().map(waitForSave));
		await quit();
	};
	for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
		process.once(signal, quitAfterSaves);
	}
}
