/*
 * Takes one project through its life in a single long test: its folder survives a failed creation,
 * gets a working template, is run from the card in the dashboard, changed while its server runs,
 * built, and at last opened in the editor. Each step needs the files that the one before has left.
 * The dashboard comes from a build in which one template's archive is cut, while games are opened
 * in a separate Chromium, and in Firefox if it is installed. Pictures are compared as text, so
 * that any difference between two of them counts as motion.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { chromium, type Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { hasPrograms, TestDisplay } from "../packages/desktop-shell/src/testing/display.ts";
import { openDashboard } from "./support/application.ts";
import { checkArticle, makeArticle } from "./support/article.ts";
import { findChromium, testBrowserFlags } from "./support/chromium.ts";
import { openFirefox } from "./support/firefox.ts";
import { gitIn } from "./support/git.ts";
import { serveFiles } from "./support/serve-files.ts";
import type { TestWindow } from "./support/window.ts";

async function choose(dashboard: TestWindow, list: string, item: string) {
	await dashboard.page.getByRole("combobox", { name: list }).click();
	await dashboard.page.getByRole("option", { name: item }).click();
}

/**
 * The answer is laid ready before the click, since the dialog asks as soon as the button is
 * pressed. The question that comes back shows which dialog took the answer.
 */
async function browse(dashboard: TestWindow, folder: string) {
	const question = dashboard.application.dialogs.answerNext(folder);
	await dashboard.click("Browse...");
	expect(await question).toContain("Select folder to create the project in");
}

/**
 * Both listeners are attached before the page is loaded, so that errors of the first script count
 * too. The array goes on filling after the return; callers therefore look at it last.
 */
async function openGame(url: string): Promise<{ page: Page; errors: string[] }> {
	const browser = await chromium.launch({ executablePath: findChromium(), args: ["--no-sandbox", ...testBrowserFlags] });
	onTestFinished(() => browser.close());
	const page = await browser.newPage({ viewport: { width: 320, height: 240 } });
	const errors: string[] = [];
	page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
	page.on("pageerror", (error) => errors.push(String(error)));
	await page.goto(url);
	return { page, errors };
}

/** A copy of the built application in which the archive of one template ends too early. */
function damageTemplate(name: string): string {
	const built = inject("builtApplication");
	const build = `${built}-damaged-${process.pid}`;
	onTestFinished(() => rmSync(build, { recursive: true, force: true }));
	mkdirSync(build);
	execFileSync("cp", ["-al", ...["main", "pages", "korvale-packages", "templates"].map((part) => join(built, part)), build]);
	const archive = join(build, `templates/${name}.tgz`);
	const content = readFileSync(archive);
	// The copy consists of hard links, which share their content with the build they come from.
	// Writing in place would cut that archive as well, so the link is removed first and a new file
	// takes its name.
	rmSync(archive);
	writeFileSync(archive, content.subarray(0, content.length / 2));
	return build;
}

/** Builds the game, with a sound that comes from somewhere, and watches the box turn. */
async function playInFirefox(folder: string) {
	execFileSync("npm", ["run", "build"], { cwd: folder, stdio: "ignore" });
	const built = join(folder, "dist");
	const scene = join(built, "scene/example.korvale");
	const record = JSON.parse(readFileSync(scene, "utf8"));
	const sound = { name: "wind", id: "wind", type: "TransformNode", isSoundNode: true, soundRelativePath: "wind.ogg" };
	// The sound is added to the built scene alone; the project's sources stay without it. A scene
	// that has no transform nodes yet gets a list with just this one.
	writeFileSync(scene, JSON.stringify({ ...record, transformNodes: [...(record.transformNodes ?? []), sound] }));
	copyFileSync("tests/support/sounds/wind.ogg", join(built, "scene/wind.ogg"));

	const display = await TestDisplay.x11();
	onTestFinished(() => display.end());
	const game = await openFirefox(await serveFiles(built, "/"), display.env);
	// The answer arrives as text, so "null" means that the progress bar has left the page and
	// loading is over.
	await expect.poll(() => game.evaluate("document.querySelector('progress')"), { timeout: 60_000 }).toBe("null");
	const before = await game.look();
	await expect.poll(game.look, { timeout: 30_000 }).not.toBe(before);
	writeFileSync(join("tests/results", "new-project-firefox.png"), Buffer.from(await game.look(), "base64"));
	expect(game.errors).toEqual([]);
}

test("a new project is made in an empty folder, runs from its card and opens without a question", { timeout: 480_000 }, async () => {
	const dashboard = await openDashboard({ build: damageTemplate("solidjs") });
	const { application, page } = dashboard;
	// In place of the user's browser.
	const opened = join(application.folder, "opened");
	const browser = join(application.dialogs.programs, "xdg-open");
	// The script stands in for the program that opens addresses and notes its first argument in a
	// file, from which the test later learns where the game is served.
	writeFileSync(browser, `#!/bin/sh\necho "$1" > "${opened}"\n`);
	chmodSync(browser, 0o755);

	const used = join(application.folder, "used");
	const folder = join(application.folder, "my game");
	mkdirSync(used);
	writeFileSync(join(used, "letter.txt"), "dear");
	// A repository and its ignore file don't make a folder count as used, whereas the letter in
	// the other folder does.
	mkdirSync(join(folder, ".git"), { recursive: true });
	writeFileSync(join(folder, ".gitignore"), "notes\n");

	await dashboard.click("Create project");
	expect(await page.getByRole("button", { name: "Create", exact: true }).isDisabled()).toBe(true);
	await browse(dashboard, used);
	await dashboard.click("Create");
	await dashboard.sees(/holds files already/);
	await dashboard.click("Continue");
	expect(readdirSync(used)).toEqual(["letter.txt"]);

	await choose(dashboard, "Template", "solidjs");
	await page.getByLabel("Folder").fill(folder);
	await dashboard.click("Create");
	await dashboard.sees("An unexpected error occured");
	await dashboard.screenshot("damaged-template");
	await dashboard.click("Continue");
	// The archive fails halfway, yet the folder must hold what it held before, or a second try
	// would be refused as one with files.
	expect(readdirSync(folder).sort()).toEqual([".git", ".gitignore"]);
	expect(readFileSync(join(folder, ".gitignore"), "utf8")).toBe("notes\n");

	await choose(dashboard, "Template", "vanillajs");
	await browse(dashboard, folder);
	await page.keyboard.press("Enter");
	await dashboard.sees("Open project?");
	await dashboard.click("No");
	expect(JSON.parse(readFileSync(join(folder, "project.kvleditor"), "utf8")).packageManager).toBe("npm");
	// The user's own line has to stay first, with the template's lines, among them .env, joined
	// after it.
	expect(readFileSync(join(folder, ".gitignore"), "utf8")).toMatch(/^notes\n(.*\n)*\.env\n/);
	// The .git folder is empty so far. Git reads attributes of a work tree, so the repository has
	// to be made before it can be asked about line ends.
	gitIn(folder, "init");
	expect(gitIn(folder, "check-attr", "eol", "--", "package.json")).toMatch(/lf$/);
	expect(readdirSync(join(folder, "public/scene"))).toContain("example.korvale");
	expect(readdirSync(folder).filter((name) => name.startsWith(".new"))).toEqual([]);

	// As a script's field names its scene.
	const main = join(folder, "src/main.ts");
	const code = readFileSync(main, "utf8");
	writeFileSync(main, code.replace('"example"', '"example.korvale"'));
	await page.getByRole("article", { name: "my game" }).hover();
	await dashboard.click("Run");
	await expect.poll(() => existsSync(opened), { timeout: 120_000 }).toBe(true);
	const url = readFileSync(opened, "utf8").trim();
	expect(url).toMatch(/^http:\/\/localhost:\d+\/?$/);
	const game = await openGame(url);
	const look = async () => (await game.page.screenshot()).toString("base64");
	// A script rotates the box.
	const before = await look();
	await expect.poll(look, { timeout: 30_000 }).not.toBe(before);
	await game.page.screenshot({ path: join("tests/results", "new-project-game.png") });
	expect(game.errors).toEqual([]);
	if (hasPrograms("Xvfb", "openbox", "firefox-esr")) {
		await playInFirefox(folder);
		// As somebody does who got the built game by mail.
		const file = await openGame(pathToFileURL(join(folder, "dist/index.html")).href);
		await file.page.getByText("This game needs a web server").waitFor();
	} else {
		console.warn("The game wasn't tried in Firefox, which isn't installed.");
	}
	// The replacement starts from the text as the template wrote it, not from the changed one, so
	// the name is found again. The open page has to show the message without being loaded anew by
	// the test.
	writeFileSync(main, code.replace('"example"', '"removed"'));
	await game.page
		.getByRole("alert")
		.filter({ hasText: /The scene "removed" can't be started.*there is no such file/ })
		.waitFor();
	await game.page.screenshot({ path: join("tests/results", "new-project-without-scene.png") });
	await dashboard.click("Stop");
	// An answer of any status becomes a text other than "gone"; only a refused connection gives
	// that word, which means that the server has ended.
	await expect.poll(() => fetch(url).then(String, () => "gone")).toBe("gone");

	writeFileSync(main, code);
	makeArticle(folder);
	execFileSync("npm", ["run", "build"], { cwd: folder, stdio: "ignore" });
	await checkArticle(game.page.context().browser()!, await serveFiles(join(folder, "dist"), "/"));

	await dashboard.doubleClick("my game");
	const editor = await application.window("editor");
	await editor.page.getByRole("treeitem", { name: "box" }).waitFor();
	expect(await editor.page.getByText("Trust project").count()).toBe(0);
	await editor.screenshot("new-project");
});
