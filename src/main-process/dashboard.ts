/*
 * Keeps at most one current dashboard window and gives it its menu. The field
 * `application.dashboard` holds a promise rather than a window, so calls made during the creation
 * share its result. It is set back to null when the window closes or can't be created, and the
 * next call to open the dashboard then starts afresh. While it isn't null, end.ts doesn't end the
 * application after the last window has closed.
 */
import type { Menu, ShellWindow } from "desktop-shell/main";
import type { Application } from "./application.ts";
import { quitApplication } from "./quit.ts";
import { createDashboardWindow } from "./windows/dashboard-window.ts";

/** Shows the dashboard window, and creates it if necessary. There is only one. */
export async function openDashboard(application: Application): Promise<void> {
	setupDashboardMenu(application); // it may have the focus already
	application.dashboard ??= createDashboard(application);
	const window = await application.dashboard;
	await window.show();
	await window.focus();
}

/**
 * Runs up to its first await before the caller stores the promise, so the field already holds it
 * when the window arrives.
 */
async function createDashboard(application: Application): Promise<ShellWindow> {
	try {
		const window = await createDashboardWindow(application);
		window.on("focused", () => setupDashboardMenu(application));
		const forget = () => {
			application.dashboard = null;
		};
		window.on("closed", forget);
		if (window.closed) {
			// The user has closed the window before its page was ready.
			forget();
		}
		// Reads the field anew each time, because projects.ts replaces the array when a project
		// closes. A page that is loaded again has lost the list and gets it once more.
		const tellOpenedProjects = () => window.send("projects:opened", application.openedProjects);
		window.on("loaded", tellOpenedProjects);
		tellOpenedProjects();
		return window;
	} catch (error) {
		// Without this, `??=` would keep the rejected promise, and each later attempt to open the
		// dashboard would fail with the old error.
		application.dashboard = null;
		throw error;
	}
}

/**
 * Waits for a window that is still being created, and does nothing if there is none.
 */
export async function closeDashboard(application: Application): Promise<void> {
	const window = await application.dashboard;
	application.dashboard = null;
	await window?.close();
}

/**
 * Called on every focus, since editor windows install their own menu through the same shell.
 */
function setupDashboardMenu(application: Application): void {
	const redoKeys = process.platform === "darwin" ? "CommandOrControl+Shift+Z" : "Control+Y";
	const menu: Menu = [
		{
			label: "Korvale Editor",
			submenu: [
				{ label: "About Korvale Editor", role: "about" },
				{ separator: true },
				{ label: "Exit Korvale Editor", accelerator: "CommandOrControl+Q", click: () => quitApplication(application) },
			],
		},
		{
			label: "File",
			submenu: [
				{
					label: "Import Project...",
					accelerator: "CommandOrControl+I",
					click: (window) => window?.send("dashboard:import-project"),
				},
				{ separator: true },
				{
					label: "New Project...",
					accelerator: "CommandOrControl+N",
					click: (window) => window?.send("dashboard:new-project"),
				},
			],
		},
		{
			label: "Edit",
			submenu: [
				{ label: "Undo", accelerator: "CommandOrControl+Z", role: "undo" },
				{ label: "Redo", accelerator: redoKeys, role: "redo" },
				{ separator: true },
				{ label: "Select All", accelerator: "CommandOrControl+A", role: "selectAll" },
				{ separator: true },
				{ label: "Copy", accelerator: "CommandOrControl+C", role: "copy" },
				{ label: "Paste", accelerator: "CommandOrControl+V", role: "paste" },
			],
		},
		{
			label: "Window",
			submenu: [
				{ label: "Minimize", accelerator: "Command+M", click: (window) => window?.minimize() },
				{ label: "Close", accelerator: "Command+W", click: (window) => window?.close() },
			],
		},
	];
	application.shell.setMenu(menu);
}
