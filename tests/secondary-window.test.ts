/*
 * Opens the editor's separate windows through the main process and checks their titles, a reload
 * and closing. The setup follows what each part needs: the shell, the application on top of it,
 * the answers to requests, and last a browser client on the shell's debugging port. Tests create
 * windows directly and look at their pages through that client. They share one application, so
 * each has to leave no window behind.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { createShell, type Shell } from "desktop-shell/main";
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, inject, test } from "vitest";
import { type Application, createApplication } from "../src/main-process/application.ts";
import { answerRequests } from "../src/main-process/requests.ts";
import { createCustomWindow } from "../src/main-process/windows/custom-window.ts";

// No panel opens these windows yet, so the test asks the main process for them as a panel will.

const folder = mkdtempSync(join(tmpdir(), "secondary-"));
let shell: Shell;
let application: Application;
let browser: Browser;

beforeAll(async () => {
	const build = inject("builtApplication");
	const options = {
		name: "korvale-editor",
		title: "Test",
		version: "1.0.0",
		applicationFolder: process.cwd(),
		isPackaged: true,
		programs: { reaper: join(build, "main/reaper.js"), worker: join(build, "main/worker.js") },
	};
	// Port 0 lets the system pick a free one; the number in use is read from the shell below.
	shell = (await createShell({ ...options, profileFolder: join(folder, "profile"), debuggingPort: 0, headless: true }))!;
	const installation = { usageEndpoint: "", updateFeed: "", sketchfabClientId: "", materialSnippets: "" };
	application = createApplication(shell, installation, `${build}/pages`);
	answerRequests(application);
	browser = await chromium.connectOverCDP(`http://127.0.0.1:${shell.debuggingPort}`);
});

afterAll(async () => {
	// The optional calls cover a setup that failed halfway. The folder goes last, since it holds
	// the profile that the shell uses until it has quit.
	await browser?.close();
	await shell?.quit();
	rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const pages = () => browser.contexts()[0]!.pages();

// The first path shows the cut: of its 44 characters the last 30 follow the dots. The shorter
// paths stand whole, yet behind dots, too.
test.each([
	[
		"ge",
		{ filePath: "/projects/harbour/assets/menus/main-menu.gui", projectPath: "/projects/harbour" },
		"GUI Editor (...our/assets/menus/main-menu.gui)",
	],
	["nme", { filePath: "/p/a.material", rootUrl: "/p/" }, "Node Material Editor (.../p/a.material)"],
	["npe", { filePath: "/p/a.npss", rootUrl: "/p/" }, "Node Particle System Editor (.../p/a.npss)"],
])("the window %s shows its file after every load, and closes without a question", async (name, options, title) => {
	const window = await createCustomWindow(application, `build/src/editor/windows/${name}`, options);
	await expect.poll(() => pages().length).toBe(1);
	const page = pages()[0]!;
	await expect.poll(() => page.getByRole("heading").textContent()).toBe(title);
	await page.reload();
	await expect.poll(() => page.getByRole("heading").textContent()).toBe(title);
	// As the system's list of windows names it.
	await expect.poll(() => page.title()).toBe(basename(options.filePath));
	// The listener is in place before the click, so even a quick close can't be missed.
	const closed = window!.once("closed");
	await page.getByRole("button", { name: "Close" }).click();
	await closed;
	await expect.poll(() => pages().length).toBe(0);
});

// The second path begins like that of a known window but leads elsewhere. Plain objects inherit
// "constructor", so a bare lookup in a table of windows would find something under that name.
test.each(["build/src/editor/windows/other", "build/src/editor/windows/ge/../../../../evil", "constructor"])(
	"the module %s opens nothing",
	async (modulePath) => {
		expect(await createCustomWindow(application, modulePath, {})).toBeUndefined();
	},
);
