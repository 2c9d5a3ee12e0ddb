// What differs when there is a display: real windows, which the window manager places and closes.
import { type ChildProcess, execFileSync, spawn, spawnSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { afterAll, beforeAll, describe, expect, inject, test } from "vitest";
import { openDashboard, openFixture } from "./support/application.ts";

const programs = ["Xvfb", "openbox", "xdotool"];
const isInstalled = (program: string) => spawnSync("which", [program]).status === 0;

describe.runIf(programs.every(isInstalled))("on a display", () => {
	const started: ChildProcess[] = [];
	let env: Record<string, string>;

	beforeAll(async () => {
		const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x900x24"], { stdio: ["ignore", "ignore", "ignore", "pipe"] });
		const number = await new Promise<string>((resolve) => server.stdio[3]!.once("data", (data) => resolve(String(data).trim())));
		// The flags for tests hang a browser that has a display.
		env = { DISPLAY: `:${number}`, KORVALE_HEADLESS: "0", KORVALE_CHROMIUM_FLAGS: "" };
		started.push(server, spawn("openbox", { stdio: "ignore", env: { ...process.env, ...env } }));
	});

	afterAll(() => {
		for (const program of started) {
			program.kill();
		}
	});

	const xdotool = (...args: string[]) => execFileSync("xdotool", args, { encoding: "utf8", env: { ...process.env, ...env } }).trim();
	const shownWindows = () => xdotool("search", "--onlyvisible", "--name", "^(empty|Dashboard)$", "getwindowname", "%@").split("\n");

	test("a project's window is maximized; closed by the system, it asks and makes way for the dashboard", async () => {
		const editor = await openFixture("empty", { env });
		const { application } = editor;
		await expect.poll(shownWindows).toEqual(["empty"]);
		await expect.poll(() => editor.page.evaluate(() => [outerWidth, outerHeight > 800])).toEqual([1600, true]);
		expect(await editor.page.getByRole("button", { name: "Minimize" }).count()).toBe(0);

		const asked = application.dialogs.answerNext(true);
		xdotool("search", "--onlyvisible", "--name", "^empty$", "windowactivate", "--sync", "key", "alt+F4");
		expect(await asked).toContain("Are you sure you want to close the window?");
		await (await application.window("dashboard")).sees("Projects");
		await expect.poll(shownWindows).toEqual(["Dashboard"]);

		xdotool("search", "--onlyvisible", "--name", "^Dashboard$", "windowactivate", "--sync", "key", "alt+F4");
		expect(await application.ended()).toBe(0);
	});

	test("with DEBUG set, an open project takes over newly built pages without asking whether to close", async () => {
		const editor = await openFixture("empty", { env: { ...env, DEBUG: "1" } });
		const reloaded = editor.page.waitForEvent("load");
		const stamp = join(inject("builtApplication"), "pages.digest");
		writeFileSync(stamp, readFileSync(stamp));
		await reloaded;
		expect(editor.application.dialogs.open).toBe(0);
	});

	test("a project that can't be opened leaves the user on the dashboard, beside an open one too", async () => {
		const dashboard = await openDashboard({ env });
		const { application } = dashboard;
		const broken = join(application.folder, "broken.kvleditor");
		writeFileSync(broken, "{");
		for (const file of [broken, application.copyFixture("empty")]) {
			const asked = application.dialogs.answerNext(file);
			await dashboard.click("Import project");
			await asked;
		}
		await dashboard.doubleClick("empty");
		await expect.poll(shownWindows).toEqual(["empty"]);
		xdotool("search", "--name", "^Dashboard$", "windowactivate", "--sync");
		const told = application.dialogs.answerNext(true);
		await dashboard.doubleClick(basename(application.folder));
		expect(await told).toContain("can't be opened");
		await expect.poll(() => shownWindows().sort()).toEqual(["Dashboard", "empty"]);
	});
});
