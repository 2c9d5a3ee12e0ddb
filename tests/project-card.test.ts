/*
 * Takes one project card from import through refusal, trust, failures and a running server to its
 * end. Shell scripts written under the names of npm, xdg-open and code leave files behind, and
 * those files tell the test what the application ran and with which arguments. Each stage replaces
 * the npm script before it presses Run again, so the order of the stages matters.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openDashboard } from "./support/application.ts";

const isRunning = (id: number) => {
	try {
		// Signal 0 delivers nothing; it throws when there is no such process.
		return process.kill(id, 0);
	} catch {
		return false;
	}
};

test("a card runs its project once it is trusted, says why it doesn't, and ends the server with its children", async () => {
	const dashboard = await openDashboard();
	const { application, page } = dashboard;
	// Spaces, quotes and a dollar sign would break or change the path if a shell read it unquoted.
	const folder = join(application.folder, 'the "best" $HOME game');
	mkdirSync(folder);
	writeFileSync(join(folder, "project.kvleditor"), '{ "packageManager": "npm" }');
	const notes = (name: string) => join(application.folder, name);
	const provide = (program: string, lines: string) => {
		writeFileSync(join(application.dialogs.programs, program), `#!/bin/sh\n${lines}\n`);
		chmodSync(join(application.dialogs.programs, program), 0o755);
	};
	provide("xdg-open", `echo "$1" > "${notes("opened")}"`);
	provide("code", `printf '%s|%s' "$#" "$1" > "${notes("coded")}"`);
	// A version query succeeds. Other calls leave the file "ran" and fail, which shows whether npm
	// was put to work.
	provide("npm", `[ "$1" = -v ] || { touch "${notes("ran")}"; echo "no space left"; exit 1; }`);

	const asked = application.dialogs.answerNext(join(folder, "project.kvleditor"));
	await dashboard.click("Import project");
	await asked;
	const card = page.getByRole("article");
	const start = async () => {
		await card.hover();
		await dashboard.click("Run");
	};
	await start();
	await dashboard.click("Not now");
	expect(existsSync(notes("ran"))).toBe(false);
	await start();
	await dashboard.click("Trust project");
	await dashboard.sees(/no space left/);

	// Installing succeeds here, so the failure comes from the step after it. Trust was given above
	// and isn't asked for again.
	provide("npm", `[ "$1" = i ] && { echo installed; exit 0; }; echo "the port is taken"; exit 3`);
	await start();
	await dashboard.sees(/the port is taken/);

	writeFileSync(join(folder, "project.kvleditor"), '{ "packageManager": ');
	await start();
	await dashboard.sees(/project\.kvleditor is not valid JSON/);
	await expect.poll(() => page.getByRole("button", { name: "Output" }).count()).toBe(0);
	writeFileSync(join(folder, "project.kvleditor"), '{ "packageManager": "npm" }');

	// The address arrives in two writes with colour codes inside it: 51, a pause, then 73 must be
	// joined to port 5173. The background sleep's process id goes to "child".
	provide(
		"npm",
		`[ "$1" = i ] && { echo "all installed"; exit 0; }
		sleep 600 & echo $! > "${notes("child")}"
		sleep 6
		printf 'Local: \\033[36mhttp://localhost:\\033[1m51'; sleep 0.2; printf '73\\033[22m/\\033[39m\\n'
		wait`,
	);
	await start();
	await dashboard.sees("Running project...");
	await page.getByRole("button", { name: "Output" }).hover();
	await page.getByTestId("output").locator(".xterm").waitFor();
	// It stays for as long as the pointer does.
	await page.waitForTimeout(500);
	await dashboard.screenshot("project-card");
	expect(await page.getByTestId("output").isVisible()).toBe(true);
	await expect
		.poll(() => existsSync(notes("opened")) && readFileSync(notes("opened"), "utf8").trim())
		.toMatch(/^http:\/\/localhost:5173\/?$/);
	const child = Number(readFileSync(notes("child"), "utf8"));
	expect(isRunning(child)).toBe(true);
	await dashboard.click("Stop");
	// The sleep is a child of the script, so ending the script alone would leave it running.
	await expect.poll(() => isRunning(child)).toBe(false);

	await dashboard.choose(card, "Open in Visual Studio Code");
	// One argument, holding the whole folder name, proves that the path wasn't split.
	await expect.poll(() => existsSync(notes("coded")) && readFileSync(notes("coded"), "utf8")).toBe(`1|${folder}`);
});
