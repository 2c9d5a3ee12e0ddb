// What differs when there is a display: real windows, which the window manager places and closes.
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, describe, expect, inject, onTestFinished, test } from "vitest";
import { hasPrograms, TestDisplay } from "../packages/desktop-shell/src/testing/display.ts";
import { openDashboard, openFixture } from "./support/application.ts";
import { findChromium } from "./support/chromium.ts";
import type { TestWindow } from "./support/window.ts";

/** The flags for tests hang a browser that has a display. */
const onScreen = { KORVALE_HEADLESS: "0", KORVALE_CHROMIUM_FLAGS: "" };

// Skipped as a whole on a machine that lacks one of these programs.
describe.runIf(hasPrograms("Xvfb", "openbox", "xdotool"))("on a display", () => {
	let display: TestDisplay;
	let env: Record<string, string>;

	beforeAll(async () => {
		display = await TestDisplay.x11();
		// The flags come last so that they win over entries of the same name from the display.
		env = { ...display.env, ...onScreen };
	});

	// The display is undefined if its start failed; the optional call keeps that first error the
	// only one.
	afterAll(() => display?.end());

	const xdotool = (...args: string[]) => display.xdotool(...args);
	// Gives one title per visible window. The anchors leave out windows whose titles merely
	// contain these words, and "%@" applies getwindowname to all that were found, not just the
	// first.
	const shownWindows = () => xdotool("search", "--onlyvisible", "--name", "^(empty|Dashboard)$", "getwindowname", "%@").split("\n");

	test("a project's window is maximized; closed by the system, it asks and makes way for the dashboard", async () => {
		const editor = await openFixture("empty", { env });
		const { application } = editor;
		await expect.poll(shownWindows).toEqual(["empty"]);
		await expect.poll(() => editor.page.evaluate(() => [outerWidth, outerHeight > 800])).toEqual([1600, true]);
		expect(await editor.page.getByRole("button", { name: "Minimize" }).count()).toBe(0);

		const asked = application.dialogs.answerNext(true);
		// With --sync, xdotool waits until the window is active, so the key can't go to another
		// one.
		xdotool("search", "--onlyvisible", "--name", "^empty$", "windowactivate", "--sync", "key", "alt+F4");
		expect(await asked).toContain("Are you sure you want to close the window?");
		await (await application.window("dashboard")).sees("Projects");
		await expect.poll(shownWindows).toEqual(["Dashboard"]);

		xdotool("search", "--onlyvisible", "--name", "^Dashboard$", "windowactivate", "--sync", "key", "alt+F4");
		// No answer is prepared here: closing the dashboard has to end the application without a
		// question, and with exit code 0.
		expect(await application.ended()).toBe(0);
	});

	test("Ctrl+C in the terminal asks about unsaved work, and saves it before the application ends", async () => {
		const editor = await openFixture("every-kind", { env });
		const { application, page, projectFolder } = editor;
		await editor.sees("Scene loaded and editor is ready.");
		await editor.click("Add", "Box Mesh");
		// The dot in the title marks unsaved work. A signal sent before it appears could find
		// nothing to ask about.
		await expect.poll(() => page.title()).toMatch(/^●/);
		const question = page.getByRole("alertdialog");
		// Repeated signals must neither end the process nor stack up questions: waitFor fails when
		// its locator matches two elements.
		for (const signal of ["SIGINT", "SIGHUP", "SIGINT"] as const) {
			application.process.kill(signal);
			await question.waitFor();
		}
		await editor.click(question.getByRole("button", { name: "Save", exact: true }));
		expect(await application.ended()).toBe(0);
		const folder = join(projectFolder, "assets/main.scene/meshes");
		// The file's name isn't known, so the contents are searched. As the process has already
		// ended, a save that was cut short would show here.
		expect(readdirSync(folder).some((name) => readFileSync(join(folder, name), "utf8").includes('"New Box"'))).toBe(true);
	});

	test("with DEBUG set, an open project takes over newly built pages without asking whether to close", async () => {
		const editor = await openFixture("empty", { env: { ...env, DEBUG: "1" } });
		// Listening starts before the file is touched, or a quick reload could be missed.
		const reloaded = editor.page.waitForEvent("load");
		const stamp = join(inject("builtApplication"), "pages.digest");
		// Writing the same bytes back sets off the reload while the build, which other tests use
		// too, keeps its contents.
		writeFileSync(stamp, readFileSync(stamp));
		await reloaded;
		expect(editor.application.dialogs.open).toBe(0);
	});

	test("a project that can't be opened leaves the user on the dashboard, beside an open one too", async () => {
		const dashboard = await openDashboard({ env });
		const { application, page } = dashboard;
		await dashboard.click("Create project");
		await page.getByLabel("Folder").fill(application.folder); // where the system's dialog can't open
		expect(await page.getByRole("button", { name: "Create", exact: true }).isEnabled()).toBe(true);
		await page.keyboard.press("Escape");
		const broken = join(application.folder, "broken.kvleditor");
		writeFileSync(broken, "{");
		// The broken project is imported without complaint; its fault shows only when it is
		// opened.
		for (const file of [broken, application.copyFixture("empty")]) {
			const asked = application.dialogs.answerNext(file);
			await dashboard.click("Import project");
			await asked;
		}
		await dashboard.doubleClick("empty");
		await expect.poll(shownWindows).toEqual(["empty"]);
		// Searches without --onlyvisible, since the dashboard is out of sight while the project is
		// open.
		xdotool("search", "--name", "^Dashboard$", "windowactivate", "--sync");
		const told = application.dialogs.answerNext(true);
		// The broken file lies directly in the application's folder, so its card bears that
		// folder's name.
		await dashboard.doubleClick(basename(application.folder));
		expect(await told).toContain("can't be opened");
		// Sorted because the search returns windows in an order that isn't by name.
		await expect.poll(() => shownWindows().sort()).toEqual(["Dashboard", "empty"]);
	});
});

test.runIf(hasPrograms("Xvfb", "mutter", "dbus-run-session", "xdotool", "ffmpeg"))(
	"on Wayland, a project comes in sight, and the dashboard after it, though the browser is slow and the user works elsewhere",
	async () => {
		const display = await TestDisplay.wayland();
		onTestFinished(() => display.end());
		const browser = findChromium();
		const slowBrowser = fileURLToPath(new URL("support/programs/slow-browser.mjs", import.meta.url));
		// The application gets the slow program as its browser, and the path of the real one
		// travels in a variable of its own.
		const env = { ...display.env, ...onScreen, KORVALE_CHROMIUM: slowBrowser, KORVALE_TEST_BROWSER: browser };

		// Chromium hands a page over to a running instance with the same profile; a folder of its
		// own makes this a separate browser. Its lime page stands for the other work of the user,
		// and clicking it takes the focus away.
		const profile = `--user-data-dir=${join(display.folder, "other")}`;
		const page = "data:text/html,<body style='background:lime'>";
		display.start(browser, profile, "--no-sandbox", "--no-first-run", "--ozone-platform=wayland", `--app=${page}`);
		/** Clicks what has this colour on the screen. */
		const clickColour = async (...colour: [number, number, number]) => {
			let found: ReturnType<typeof display.find> = [];
			await expect
				.poll(() => {
					found = display.find(colour);
					return found.length;
				})
				.toBeGreaterThan(5000);
			// Index 5000 exists because the poll asks for more than 5000 matches. So large a
			// number also rules out a few stray pixels of the same colour.
			const { x, y } = found[5000]!;
			display.xdotool("mousemove", String(x), String(y), "click", "1");
		};
		const clickElsewhere = () => clickColour(0, 255, 0);
		// Paints the whole page magenta and clicks that colour on the screen. This succeeds only
		// if the window is really in sight, and the cover takes the click so that no control
		// beneath it is pressed.
		const clickWindow = async ({ page }: TestWindow) => {
			const cover = "html::after { content: ''; position: fixed; inset: 0; z-index: 9999; background: #f0f }";
			const style = await page.addStyleTag({ content: cover });
			await clickColour(255, 0, 255);
			await style.evaluate((element) => (element as Element).remove());
		};
		await clickElsewhere();

		// Not awaited yet: the click elsewhere has to fall into the time when the project is still
		// opening, so that its window must come forward by itself.
		const opening = openFixture("empty", { env });
		await clickElsewhere();
		const editor = await opening;
		const { application } = editor;
		await clickWindow(editor);
		const closing = application.dialogs.answerNext(true);
		display.xdotool("key", "alt+F4");
		await closing;
		const dashboard = await application.window("dashboard");
		await clickWindow(dashboard);

		await dashboard.doubleClick("empty");
		// Its title bar takes a fifth of its height from the page.
		const { page: splash } = await application.window("splash");
		// In one go, since it may close at any moment.
		const isWhole = await splash
			.getByText("Loading...")
			.evaluate((text) => (text as HTMLElement).getBoundingClientRect().bottom < innerHeight);
		expect(isWhole).toBe(true);
		// The same again for a project opened from the dashboard: the focus goes elsewhere before
		// the editor's window is there.
		await clickElsewhere();
		await clickWindow(await application.window("editor"));
	},
);
