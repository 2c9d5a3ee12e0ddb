import type { ShellWindow } from "desktop-shell/main";
import type { Application } from "../application.ts";
import { openDevToolsWhenDebugging } from "./debugging.ts";

export const dashboardSize = { width: 1280, height: 800 };

/** Resolves with the window, still hidden, once its page is ready or the user has closed it. */
export async function createDashboardWindow({ shell, pages }: Application): Promise<ShellWindow> {
	const window = await shell.createWindow({
		kind: "dashboard",
		page: `${pages}/dashboard.html`,
		title: "Dashboard",
		...dashboardSize,
		centred: true,
		visible: false,
	});
	openDevToolsWhenDebugging(window);
	await Promise.race([window.once("ready"), window.once("closed")]);
	return window;
}
