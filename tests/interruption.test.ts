/*
 * Kills processes of the running application with SIGKILL, which they can't catch, and checks that
 * none linger and that the application remains usable. The processes are told apart by their
 * command lines under `/proc`, which ties these tests to Linux.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { openDashboard, type TestApplication } from "./support/application.ts";

const commandLineOf = (id: number) => readFileSync(`/proc/${id}/cmdline`, "utf8");

/**
 * Chromium starts its helper processes with `--type=`. The one that has a user data folder but no
 * such flag is the browser itself.
 */
const browserOf = (application: TestApplication): number =>
	application.processes().find((id) => commandLineOf(id).includes("--user-data-dir") && !commandLineOf(id).includes("--type="))!;

const deaths: [what: string, die: (application: TestApplication) => void][] = [
	["main process", (application) => application.process.kill("SIGKILL")],
	["browser", (application) => process.kill(browserOf(application), "SIGKILL")],
];

test.each(deaths)("a killed %s leaves nothing behind, and the next start finds the settings", async (_, die) => {
	let dashboard = await openDashboard();
	const { application } = dashboard;
	await dashboard.click("Preferences", "Close dashboard on project open");
	await application.stop();

	await application.start();
	dashboard = await application.window("dashboard");
	// Some 200,000 characters are written right before the kill, so that it can strike while
	// storage is still busy.
	await dashboard.page.evaluate(() => {
		for (let index = 0; index < 200; index++) {
			localStorage.setItem(`key ${index}`, "x".repeat(1000));
		}
	});
	// Shows that there was something to kill; otherwise the empty list below would prove little.
	expect(application.processes().length).toBeGreaterThan(3);
	die(application);
	await expect.poll(() => application.processes()).toEqual([]);

	await application.start();
	dashboard = await application.window("dashboard");
	await dashboard.click("Preferences");
	await expect.poll(() => dashboard.page.getByRole("switch").isChecked()).toBe(true);
});

test("a killed page leaves the other windows alone", async () => {
	const dashboard = await openDashboard();
	const { application } = dashboard;
	// Listening begins before the kill, or the event could pass unheard.
	const crashed = dashboard.page.waitForEvent("crash");
	const pages = application.processes().filter((id) => commandLineOf(id).includes("--type=renderer"));
	for (const id of pages) {
		process.kill(id, "SIGKILL");
	}
	await crashed;
	expect(await application.startAgain({ args: [application.copyFixture("empty")] })).toBe(0);
	await (await application.window("editor")).sees("Graph");
});
