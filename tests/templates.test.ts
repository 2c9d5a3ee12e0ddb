import { execFileSync, spawn } from "node:child_process";
import {
	chmodSync,
	cpSync,
	existsSync,
	mkdirSync,
	readdirSync,
	readFileSync,
	renameSync,
	rmSync,
	statSync,
	symlinkSync,
	writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { type Browser, chromium, type Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { ServerOutput } from "../src/tools/server-output.ts";
import { openDashboard } from "./support/application.ts";
import { checkArticle, makeArticle } from "./support/article.ts";
import { findChromium, testBrowserFlags } from "./support/chromium.ts";
import { serveFiles } from "./support/serve-files.ts";

interface Case {
	template: string;
	manager: "npm" | "yarn" | "pnpm" | "bun";
	serve: string[];
}

const cases: Case[] = [
	{ template: "nextjs", manager: "npm", serve: ["run", "dev"] },
	// Yarn refuses packages for other versions of Node.js, and pnpm those that run scripts.
	{ template: "nuxtjs", manager: "yarn", serve: ["dev"] },
	{ template: "solidjs", manager: "npm", serve: ["run", "dev"] },
	{ template: "vanillajs", manager: "bun", serve: ["run", "dev"] },
	{ template: "electron", manager: "pnpm", serve: ["dev"] },
];

/** Milliseconds. Development servers compile a page when it is asked for, and here several do so at once. */
const patience = 120_000;

const run = (program: string, args: string[], cwd: string, env: NodeJS.ProcessEnv) =>
	new Promise<void>((resolve, reject) => {
		const child = spawn(program, args, { cwd, env, stdio: ["ignore", "pipe", "pipe"] });
		let output = "";
		for (const stream of [child.stdout, child.stderr]) {
			stream.on("data", (text) => (output += text));
		}
		child.once("error", reject);
		child.once("close", (code) =>
			code === 0 ? resolve() : reject(new Error(`${program} ${args.join(" ")} ended with ${code}:\n${output}`)),
		);
	});

interface Server {
	url: string;
	stop(): void;
}

/** Resolves with the URL that the development server prints, once it is ready. */
function serve({ manager, serve }: Case, cwd: string, env: NodeJS.ProcessEnv): Promise<Server> {
	const server = spawn(manager, serve, { cwd, env, detached: true, stdio: ["ignore", "pipe", "pipe"] });
	const stop = () => void (server.exitCode === null && server.signalCode === null && process.kill(-server.pid!));
	onTestFinished(stop);
	const output = new ServerOutput();
	return new Promise((resolve, reject) => {
		for (const stream of [server.stdout, server.stderr]) {
			stream.on("data", (text) => {
				output.read(String(text));
				if (output.url && output.isReady) {
					resolve({ url: output.url, stop });
				}
			});
		}
		server.once("exit", () => reject(new Error(output.lastLines)));
	});
}

/** Until the box has turned, as its script makes it do. */
async function seeTurning(game: Page): Promise<void> {
	const canvas = game.locator("canvas").first();
	await canvas.waitFor({ timeout: patience });
	await game.getByRole("progressbar").first().waitFor({ state: "detached", timeout: patience });
	const look = async () => (await canvas.screenshot()).toString("base64");
	for (const _ of ["shown", "turned"]) {
		const before = await look();
		await expect.poll(look, { timeout: patience }).not.toBe(before);
	}
}

/** `start`: a page that leads to the game, which is then left and entered again. */
async function watchGame(browser: Browser, url: string, start?: string): Promise<void> {
	const game = await browser.newPage({ viewport: { width: 320, height: 240 } });
	const errors: string[] = [];
	game.on("console", (message) => message.type() === "error" && errors.push(message.text()));
	game.on("pageerror", (error) => errors.push(String(error)));
	await game.goto(url, { timeout: patience });
	await seeTurning(game);
	if (start) {
		await game.goto(start);
		for (const _ of ["entered", "entered again"]) {
			await game.getByRole("link", { name: "Play" }).click();
			await seeTurning(game);
			await game.goBack();
		}
	}
	await game.close();
	expect(errors).toEqual([]);
}

/** The game gets a page of its own, to which the first one leads. Returns its URL on the site. */
function moveGame(template: string, folder: string): string {
	const read = (name: string) => readFileSync(join(folder, name), "utf8");
	const write = (name: string, text: string) => {
		mkdirSync(dirname(join(folder, name)), { recursive: true });
		writeFileSync(join(folder, name), text);
	};
	const deeper = (name: string) => read(name).replace(/import\("(?:\.\/)?(.*start-game)"\)/, 'import("../$1")');
	if (template === "nextjs") {
		write("src/app/play/page.tsx", deeper("src/app/page.tsx"));
		write("src/app/page.tsx", 'import Link from "next/link";\nexport default () => <Link href="/play">Play</Link>;');
		return "play/";
	}
	if (template === "nuxtjs") {
		write("src/pages/play.vue", deeper("src/app.vue"));
		write("src/pages/index.vue", '<template><NuxtLink to="/play/">Play</NuxtLink></template>');
		write("src/app.vue", "<template><NuxtPage /></template>");
		write("nuxt.config.ts", read("nuxt.config.ts").replace('baseURL: "/"', 'baseURL: "/games/first/"'));
		return "play/";
	}
	write("play.html", read("index.html"));
	write("index.html", '<!doctype html><link rel="icon" href="data:," /><a href="play.html">Play</a>');
	write("vite.config.ts", read("vite.config.ts").replace("rolldownOptions: {", '$& input: ["index.html", "play.html"],'));
	return "play.html";
}

/** The user builds a scene and removes the example, until the start page names their own. */
async function replaceExample(browser: Browser, folder: string, serve: () => Promise<Server>): Promise<Server> {
	renameSync(join(folder, "assets/example.scene"), join(folder, "assets/city.scene"));
	const server = await serve();
	const game = await browser.newPage();
	await game.goto(server.url, { timeout: patience });
	await game.getByRole("alert").filter({ hasText: `The scene "example" can't be started.` }).waitFor({ timeout: patience });
	await game.close();
	const pages = readdirSync(join(folder, "src"), { recursive: true, encoding: "utf8" }).map((name) => join(folder, "src", name));
	const [page, ...others] = pages.filter((path) => statSync(path).isFile() && readFileSync(path, "utf8").includes('"example"'));
	expect(others).toEqual([]);
	writeFileSync(page!, readFileSync(page!, "utf8").replace('"example"', '"city"'));
	return server;
}

/** In place of the program that its package would fetch from elsewhere: notes what its window is to show, until somebody closes it. */
function provideElectron(folder: string) {
	const place = join(folder, "node_modules/electron");
	// It may be a link to where pnpm keeps the packages of all projects.
	rmSync(place, { recursive: true, force: true });
	mkdirSync(place, { recursive: true });
	writeFileSync(join(place, "package.json"), '{ "name": "electron", "version": "39.5.0", "main": "index.js" }');
	writeFileSync(join(place, "index.js"), 'module.exports = require("path").join(__dirname, "window.js");');
	const show = `require("fs").writeFileSync(${JSON.stringify(join(folder, "shown"))}, process.env.GAME_ADDRESS);`;
	const close = `require("fs").watchFile(${JSON.stringify(join(folder, "closed"))}, { interval: 100 }, ({ mtimeMs }) => mtimeMs > 0 && process.exit());`;
	writeFileSync(join(place, "window.js"), `#!/usr/bin/env node\n${show}\n${close}\nprocess.send("shown");\n`);
	chmodSync(join(place, "window.js"), 0o755);
}

/** Also looks at each game and builds it, which takes minutes more. */
const isThorough = Boolean(process.env.ALL_TEMPLATES);
const timeout = isThorough ? 1_800_000 : 900_000;

// Half a gigabyte of packages: not at each run. tests/new-project.test.ts tries one template always.
test.skipIf(!process.env.CI && !isThorough)("every template runs, with every package manager", { timeout }, async () => {
	const dashboard = await openDashboard();
	const { application, page } = dashboard;
	const managers = join(application.folder, "managers");
	mkdirSync(managers);
	writeFileSync(join(managers, "package.json"), "{}");
	execFileSync("npm", ["i", "--no-audit", "--no-fund", "yarn@1", "pnpm", "bun"], { cwd: managers, stdio: "ignore" });
	for (const name of ["yarn", "pnpm", "bun"]) {
		symlinkSync(join(managers, "node_modules/.bin", name), join(application.dialogs.programs, name));
	}
	// As a user has it: some programs say less when they know of tests.
	const { CI, NODE_ENV, TEST, VITEST, ...inherited } = process.env;
	// Yarn breaks a cache that two of its installations fill at once, and others may install meanwhile.
	const env = { ...inherited, ...application.dialogs.environment, YARN_CACHE_FOLDER: join(application.folder, "yarn-cache") };

	for (const { template, manager } of cases) {
		const folder = join(application.folder, template);
		mkdirSync(folder);
		await dashboard.click("Create project");
		for (const [list, item] of [
			["Package manager", manager],
			["Template", template],
		]) {
			await page.getByRole("combobox", { name: list! }).click();
			await page.getByRole("option", { name: item!, exact: true }).click();
		}
		const asked = application.dialogs.answerNext(folder);
		await dashboard.click("Browse...");
		await asked;
		await dashboard.click("Create");
		await dashboard.sees("Open project?");
		await dashboard.click("No");
	}

	const browser = await chromium.launch({ executablePath: findChromium(), args: ["--no-sandbox", ...testBrowserFlags] });
	onTestFinished(() => browser.close());
	const results = await Promise.allSettled(
		cases.map(async (one) => {
			const folder = join(application.folder, one.template);
			await run(one.manager, one.manager === "yarn" ? [] : ["i"], folder, env);
			if (one.template === "electron") {
				provideElectron(folder);
			}
			const start = () => serve(one, folder, env);
			const { url, stop } = isThorough ? await replaceExample(browser, folder, start) : await start();
			expect((await fetch(url)).status).toBe(200);
			if (!isThorough) {
				stop();
				return;
			}
			// As a phone does, which knows this computer by its address.
			await watchGame(browser, one.template === "nextjs" ? url.replace("localhost", "127.0.0.1") : url);
			if (one.template === "electron") {
				expect(readFileSync(join(folder, "shown"), "utf8")).toContain(url);
				writeFileSync(join(folder, "closed"), "");
				await expect.poll(() => fetch(url).then(String, () => "ended")).toBe("ended");
			}
			stop();
			const edit = (name: string, text: string | RegExp, by: string) =>
				writeFileSync(join(folder, name), readFileSync(join(folder, name), "utf8").replace(text, by));
			if (one.template === "nextjs") {
				edit("next.config.mjs", 'const folder = ""', 'const folder = "/games/first"');
			}
			if (one.template === "solidjs") {
				edit("index.html", /<!-- .*<base .* -->/, '<base href="/games/first/" />');
			}
			await run(one.manager, ["run", "build"], folder, env);
			const built = ["dist", "out", ".output/public"]
				.map((name) => join(folder, name))
				.find((path) => existsSync(join(path, "index.html")))!;
			// The window of a desktop game has its files for itself.
			const site = await serveFiles(built, one.template === "electron" ? "/" : "/games/first/");
			await watchGame(browser, site);
			if (one.template === "solidjs") {
				// Servers show the first page for all routes.
				cpSync(join(built, "index.html"), join(built, "level/2/index.html"));
				await watchGame(browser, `${site}level/2/`);
			}
			if (one.template !== "electron") {
				const file = await browser.newPage();
				await file.goto(pathToFileURL(join(built, "index.html")).href);
				await file.getByText("This game needs a web server").waitFor();
				await file.close();
			}
			makeArticle(folder);
			const page = moveGame(one.template, folder);
			await run(one.manager, ["run", "build"], folder, env);
			await watchGame(browser, site + page, site);
			await checkArticle(browser, site + page, one.template !== "nextjs");
		}),
	);
	const failures = results.flatMap((result, index) =>
		result.status === "rejected" ? [`${cases[index]!.template}: ${result.reason}`] : [],
	);
	expect(failures).toEqual([]);
});
