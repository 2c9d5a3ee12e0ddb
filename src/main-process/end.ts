import { setImmediate } from "node:timers/promises";
import type { Application } from "./application.ts";
import { quitAfterSaves, quitApplication, quitUnlessUnsaved } from "./quit.ts";

/** Ends the application with its last window, and with its browser. On macOS, too: no icon of its own could bring back the dashboard. */
export function endWithTheWindows(application: Application): void {
	const { shell } = application;
	shell.on("all-windows-closed", async () => {
		// Other listeners of the window's "closed" may open the next window first: a project that is being opened, or the
		// dashboard.
		await setImmediate();
		const isWindowComing = application.openedProjects.length > 0 || application.dashboard !== null;
		if (!isWindowComing) {
			await quitAfterSaves(application);
		}
	});
	shell.on("quit-requested", () => quitApplication(application));
	shell.on("browser-gone", () => {
		console.error("The application exits, because its browser was closed or has crashed.");
		process.exit(1);
	});
	// A shutdown doesn't wait for answers. Each signal may come again, and must not end a running save.
	process.on("SIGTERM", () => quitAfterSaves(application));
	// Ctrl+C in the terminal in which the application was started, or the end of that terminal.
	for (const signal of ["SIGINT", "SIGHUP"]) {
		process.on(signal, () => (shell.headless ? quitAfterSaves(application) : quitUnlessUnsaved(application)));
	}
}
