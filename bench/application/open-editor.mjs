/*
 * Starts the built application as a process of its own and takes hold of its editor page through
 * the browser's debugging port. Port 0 lets the system choose a free one, which is then read from
 * the first line of a file in the profile. Neither wait has a limit.
 */
import { spawn } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { chromium } from "playwright-core";

/** The built application on the project of a folder, which also holds its settings. */
export async function openEditor(build, folder, environment = {}) {
	const profile = join(folder, "profile");
	const application = spawn(process.execPath, [join(build, "main/index.js"), join(folder, "project/project.kvleditor")], {
		env: { ...process.env, HOME: folder, KORVALE_PROFILE: profile, KORVALE_DEBUGGING_PORT: "0", KORVALE_HEADLESS: "1", ...environment },
		stdio: "ignore",
	});
	const portFile = join(profile, "DevToolsActivePort");
	while (!existsSync(portFile)) {
		await setTimeout(50);
	}
	const browser = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(portFile, "utf8").split("\n")[0]}`);
	const findPage = () =>
		browser
			.contexts()
			.flatMap((context) => context.pages())
			.find((page) => page.url().includes("/editor.html"));
	while (!findPage()) {
		await setTimeout(50);
	}
	const end = async () => {
		await browser.close();
		// Listens before the signal is sent, so the exit can't be missed. Callers may delete the
		// folder afterwards.
		const ended = new Promise((resolve) => application.once("exit", resolve));
		application.kill("SIGTERM");
		await ended;
	};
	return { page: findPage(), processId: application.pid, end };
}
