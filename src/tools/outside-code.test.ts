/*
 * Bundles the page module and the compile worker with esbuild, opens the page in a real window,
 * and drives it through `run`, while the test itself writes project files to disk with `write`.
 * All tests share one window, one project folder and one list of console lines, so they run in
 * order and clear what the next would stumble over: lines with `takeLines`, watchers with
 * `closePlugin`. Waiting times follow from the reload delay of 3500 ms in plugin.ts.
 */
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../../packages/desktop-shell/src/testing/open-shell.ts";

// Code from outside in a real window: scripts of a project and plug-ins.

interface Page {
	modules: typeof import("desktop-shell/page").modules;
	korvale: typeof import("korvale");
	compileScript: typeof import("./scripts/compile-script.ts").compileScript;
	compileScriptFromAssets: typeof import("./scripts/compile-script.ts").compileScriptFromAssets;
	editor: typeof import("./outside-code.page.ts").editor;
	lines: string[];
	pluginWatchers: typeof import("./plugin.ts").pluginWatchers;
	open(path: string | null): void;
	requirePlugin(nameOrPath: string, projectPath: string): Promise<void>;
	closePlugin(nameOrPath: string, projectPath: string): Promise<void>;
}

let shell: TestShell;
let page: TestWindow;
let project: string;

const source = (path: string) => fileURLToPath(new URL(path, import.meta.url));

beforeAll(async () => {
	// The worker's path is passed before the file exists; the first build below writes it, before
	// any test compiles a script.
	shell = await openShell({ workers: { compile: source("../../node_modules/.cache/test-compile-worker.mjs") } });
	const site = join(shell.folder, ".site");
	await build({
		entryPoints: [source("./scripts/compile.thread.ts")],
		outfile: source("../../node_modules/.cache/test-compile-worker.mjs"),
		bundle: true,
		platform: "node",
		format: "esm",
		external: ["esbuild"],
	});
	await build({
		entryPoints: [source("./outside-code.page.ts")],
		outfile: join(site, "outside-code.js"),
		bundle: true,
		format: "iife",
		external: ["node:module"],
		logLevel: "error",
	});
	writeFileSync(join(site, "outside-code.html"), '<!doctype html><title>Test</title><body><script src="outside-code.js"></script></body>');
	page = await shell.open({ page: join(site, "outside-code.html") });
	project = join(shell.folder, "project/project.kvleditor");
	write({ "project.kvleditor": "{}" });
	// Makes this the open project, without which `requirePlugin` would return silently.
	await run(({ open }, path) => open(path), project);
}, 60_000);

// `shell` is still undefined if `openShell` failed.
afterAll(() => shell?.end());

function write(files: Record<string, string>): void {
	for (const [name, text] of Object.entries(files)) {
		const path = join(shell.folder, "project", name);
		mkdirSync(dirname(path), { recursive: true });
		writeFileSync(path, text);
	}
}

const pathOf = (name: string) => join(shell.folder, "project", name);

/** In the window, with what the page module offers. */
function run<A extends unknown[], R>(action: (page: Page, ...args: A) => R, ...args: A): Promise<Awaited<R>> {
	// The action runs in the window, so values from the test go in as arguments instead of being
	// captured.
	return page.run(action as never, ...args) as Promise<Awaited<R>>;
}

/**
 * Empties the list as it reads it, so the next call sees only newer lines.
 */
const takeLines = () => run(({ lines }) => lines.splice(0));

test("a script with decorators, the engine and an installed package becomes one file that runs on the page's engine", async () => {
	write({
		"tsconfig.json": '{ "compilerOptions": { "experimentalDecorators": true, "target": "ES2022" } }',
		"node_modules/loud/package.json": '{ "name": "loud", "main": "index.js" }',
		"node_modules/loud/index.js": "exports.loud = (text) => text.toUpperCase();",
		"src/lazy.ts": "export const lazy = 'lazy';",
		"src/player.ts": `
			import { Vector3 } from "@korvale/core/Maths/math.vector";
			import * as engine from 'korvale';
			import { loud } from "loud";
			const seen: string[] = [];
			const visible = (target: object, key: string) => void seen.push(key);
			class Player { @visible speed = new Vector3(1, 2, 3); }
			export async function report(page: typeof engine) {
				const { lazy } = await import("./lazy");
				const later = await import("korvale");
				return {
					same: engine.Vector3 === page.Vector3 && later.Vector3 === Vector3,
					speed: new Player().speed instanceof page.Vector3,
					seen, loud: loud("a"), lazy, name: Player.name, folder: import.meta.dirname,
				};
			}`,
	});
	const result = await run(
		async ({ compileScript, modules, korvale }, entry, outfile) => {
			const sources: string[] = [];
			await compileScript({ entryPoints: [entry], outfile, onTransformSource: (path) => sources.push(path) });
			const script = modules.require(outfile) as { report(page: unknown): Promise<object> };
			// Base names, sorted, make the comparison independent of folders and of the order in
			// which sources are transformed.
			return { ...(await script.report(korvale)), sources: sources.map((path) => path.split("/").at(-1)).sort() };
		},
		pathOf("src/player.ts"),
		pathOf(".kvleditor/play/script.cjs"),
	);
	// `same` and `speed` hold only if no second copy of the engine was bundled, through neither
	// the static, the deep nor the dynamic import. `folder` is that of the output, not of
	// src/player.ts.
	expect(result).toEqual({
		same: true,
		speed: true,
		seen: ["speed"],
		loud: "A",
		lazy: "lazy",
		name: "Player",
		folder: pathOf(".kvleditor/play"),
		sources: ["index.js", "lazy.ts", "player.ts"],
	});
	expect(readFileSync(pathOf(".kvleditor/play/script.cjs.map"), "utf8")).toContain("src/player.ts");
});

test("a syntax error comes as text with file and line", async () => {
	write({ "src/broken.ts": "const a = 1;\nconst b = ;\n" });
	const compile = run(
		({ compileScript }, entry) => compileScript({ entryPoints: [entry], outfile: `${entry}.cjs` }),
		pathOf("src/broken.ts"),
	);
	// Lines count from 1 and columns from 0: in `const b = ;` the semicolon has ten characters
	// before it.
	await expect(compile).rejects.toThrow(/src\/broken\.ts:2:10: ERROR: Unexpected ";"/);
});

test("a script of the assets is compiled into the temporary folder, and nothing without a project", async () => {
	write({ "assets/tools/run.js": "export const main = () => 'ran';" });
	const outfile = await run(({ compileScriptFromAssets }, path) => compileScriptFromAssets(path), pathOf("assets/tools/run.js"));
	expect(outfile).toBe(pathOf(".kvleditor/scripts/assets_tools/run.cjs"));
	expect(await run(({ modules }, path) => (modules.require(path) as { main(): string }).main(), outfile)).toBe("ran");

	// The entry doesn't exist, so this resolves only if nothing is compiled while no project is
	// open. The path is set again for the tests that follow.
	await run(async ({ compileScript, open }, path) => {
		open(null);
		await compileScript({ entryPoints: ["/nothing.ts"], outfile: "/nothing.cjs" });
		open(path);
	}, project);
});

test("a local plug-in gets the editor and is loaded again once after a burst of changes, until it is removed", async () => {
	const index = (version: number) => `
		const { name } = require("./name.js");
		exports.title = "Trees";
		exports.main = (editor) => { editor.seen.push(name + " ${version}"); };
		exports.close = async (editor) => { editor.seen.push("closed"); if (${version} === 1) throw new Error("stuck"); };`;
	write({ "../trees/index.js": index(1), "../trees/name.js": "exports.name = 'trees';" });
	// The plug-in is loaded through a link, so its code is cached under the real path; a reload
	// that forgot the link's path would run version 1 again.
	symlinkSync(pathOf("../trees"), pathOf("../plugin"));
	const seen = () => run(({ editor }) => editor.seen);
	await run(async ({ requirePlugin, pluginWatchers, editor }, project) => {
		editor.state.plugins = ["../plugin"];
		await requirePlugin("../plugin", project);
		// A change written before the watchers are ready could go unnoticed.
		await Promise.all([...pluginWatchers.values()].map((watcher) => watcher.ready));
	}, project);
	expect(await takeLines()).toEqual(['Loaded plugin from local drive "Trees"']);
	// Each write comes well within the reload delay and restarts it, so versions 2 and 3 never
	// run.
	for (let version = 2; version <= 4; version++) {
		write({ "../trees/index.js": index(version) });
		await setTimeout(300);
	}
	await expect.poll(seen, { timeout: 10_000 }).toEqual(["trees 1", "closed", "trees 4"]);
	// How many changes are reported depends on the file system's events, so those lines are left
	// out.
	const lines = await takeLines();
	expect(lines.filter((line) => !line.startsWith("Changes detected"))).toEqual([
		'Reloading plugin "../plugin"...',
		`error: Failed to close plugin "${pathOf("../plugin")}": stuck (${pathOf("../trees/index.js")}:5)`,
		'Loaded plugin from local drive "Trees"',
	]);

	// Some builds empty their folder first.
	rmSync(pathOf("../trees/name.js"));
	await setTimeout(300);
	write({ "../trees/name.js": "exports.name = 'late';" });
	await expect.poll(takeLines).toContain('Changes detected for plugin "../plugin"...');
	await run(({ closePlugin }, project) => closePlugin("../plugin", project), project);
	// Longer than the reload delay: a timer that survived `closePlugin` would have loaded the
	// plug-in by now and added to `seen`.
	await setTimeout(4000);
	expect(await seen()).toEqual(["trees 1", "closed", "trees 4", "closed"]);
}, 30_000);

test("a package plug-in comes from the project's installed packages; anything else is refused before it runs", async () => {
	write({
		"../grass/package.json": '{ "main": "lib/main.js" }',
		"../grass/lib/main.js": `exports.main = async (editor) => {
			editor.seen.push((await import(__dirname + "/name.mjs")).default);
			Promise.reject(new Error("late"));
		};`,
		"../grass/lib/name.mjs": "export default 'grass';",
		"escape.js": "exports.main = (editor) => { editor.seen.push('escaped'); };",
	});
	mkdirSync(pathOf("node_modules/@acme"), { recursive: true });
	symlinkSync(pathOf("../grass"), pathOf("node_modules/@acme/grass")); // as package managers install a folder
	await page.window.setProject(dirname(project));
	await page.window.trustProject();
	await takeLines();
	await run(({ requirePlugin, editor }, project) => {
		editor.seen = [];
		return requirePlugin("@acme/grass@1.2.0", project);
	}, project);
	// `main` doesn't wait for its rejected promise, so that error arrives on its own, after the
	// plug-in counts as loaded.
	await expect
		.poll(() => run(({ lines }) => lines))
		.toEqual(['Loaded plugin "@acme/grass@1.2.0"', `error: A plugin has failed: late (${pathOf("../grass/lib/main.js")}:3)`]);
	// None of these fits the grammar of package names or counts as a path. Joined to node_modules,
	// "a/../../escape" would lead to the project's own escape.js; ".." lacks the slash that makes
	// a relative path.
	for (const name of ["a/../../escape", "-g", "--eval", "", "..", "grass;ls"]) {
		await expect(run(({ requirePlugin }, name, project) => requirePlugin(name, project), name, project)).rejects.toThrow("Invalid plugin.");
	}
	expect(await run(({ editor }) => editor.seen)).toEqual(["grass"]);
});

test("a plug-in that failed runs as its author has mended it, and so does one that was taken out meanwhile", async () => {
	// An absolute path makes the plug-in local, so a successful load also starts a watcher.
	const add = () => run(({ requirePlugin }, plugin, project) => requirePlugin(plugin, project), pathOf("second-try"), project);
	write({ "second-try/index.js": "exports.main = () => missing();" });
	await expect(add()).rejects.toThrow(/missing is not defined \(.*second-try\/index\.js:1\)/);
	// Rewritten under the same path: the new text runs only if the failed load has dropped the
	// module from the cache. After `closePlugin`, the same holds for the third version.
	write({ "second-try/index.js": "exports.main = ({ seen }) => void seen.push('mended');" });
	await add();
	await run(({ closePlugin }, plugin, project) => closePlugin(plugin, project), pathOf("second-try"), project);
	write({ "second-try/index.js": "exports.main = ({ seen }) => void seen.push('new');" });
	await add();
	// The list still holds entries of earlier tests, hence the last two.
	expect(await run(({ editor }) => editor.seen.slice(-2))).toEqual(["mended", "new"]);
	await run(({ closePlugin }, plugin, project) => closePlugin(plugin, project), pathOf("second-try"), project);
	await takeLines();
});
