/*
 * Compiles small sources in a temporary project and checks, mostly by running the result, what
 * `bundleScripts` makes of them. `bundle` writes the text to src/game.ts and packs it into
 * game.cjs unless the options name another output; a test then loads that file through `require`,
 * or through `runInPage` where it stands for a game in a browser. The tests share one folder, and
 * packages, styles and `.env` stay in it, so they have to run one after another.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { createScriptIndex } from "korvale-editor-cli";
import { afterAll, expect, test, vi } from "vitest";
import { type BundleRequest, bundleScripts } from "./bundle-scripts.ts";

/**
 * The space and the "#" are there for the URLs: a path pasted into one unescaped would end at the
 * "#". The real path is taken because the temporary folder may be a link, and the sources are
 * compared with paths built from this one.
 */
const projectFolder = realpathSync(mkdtempSync(join(tmpdir(), "bundle #1 test-")));
afterAll(() => rmSync(projectFolder, { recursive: true, force: true }));

function bundle(source: string, options: Partial<BundleRequest> = {}): Promise<string[]> {
	mkdirSync(join(projectFolder, "src"), { recursive: true });
	writeFileSync(join(projectFolder, "src/game.ts"), source);
	const outfile = join(projectFolder, "game.cjs");
	// Every `require` made here shares one cache by file name. Without this, a second compilation
	// to game.cjs would be answered with the exports of the first.
	delete createRequire(import.meta.url).cache[outfile];
	return bundleScripts({ projectFolder, entryPoints: [join(projectFolder, "src/game.ts")], outfile, ...options });
}

test("files and settings are imported as a game's own page imports them", async () => {
	// Each file holds its own name in quotes, which is also valid JSON. So `levels.json` arrives
	// parsed, without quotes, while `sky.glsl?raw` keeps them.
	for (const name of ["sky.glsl", "hero.glb", "wood.png", "levels.json"]) {
		writeFileSync(join(projectFolder, name), `"${name}"`);
	}
	writeFileSync(join(projectFolder, "card.css"), "p { color: red }");
	mkdirSync(join(projectFolder, "node_modules/other"), { recursive: true });
	// A module of a package asks for its own URL too, and has to get that of its own file, not
	// that of the bundle.
	writeFileSync(join(projectFolder, "node_modules/other/index.js"), "export let other; try { other = import.meta.url; } catch {}");
	const sources = await bundle(`
		import sky from "../sky.glsl?raw";
		import hero from "../hero.glb?url";
		import wood from "../wood.png";
		import levels from "../levels.json";
		import card from "../card.css?inline";
		export { other } from "other";
		export const address = new URL("../wood.png", import.meta.url).href;
		export const found = [sky, hero, wood, levels, card.includes("color: red"), import.meta.env.DEV, import.meta.env.VITE_KEY];`);
	const { found, address, other } = createRequire(import.meta.url)(join(projectFolder, "game.cjs"));
	expect(address).toBe(pathToFileURL(join(projectFolder, "wood.png")).href);
	expect(other).toBe(pathToFileURL(join(projectFolder, "node_modules/other/index.js")).href);
	expect(found).toEqual([
		'"sky.glsl"',
		join(projectFolder, "hero.glb"),
		join(projectFolder, "wood.png"),
		"levels.json",
		true,
		true,
		undefined,
	]);
	// wood.png goes in twice, by `import` and by `new URL`, yet is listed once, and the suffixes
	// `?raw`, `?url` and `?inline` are gone from the paths.
	expect(sources.sort()).toEqual(
		["card.css", "hero.glb", "levels.json", "node_modules/other/index.js", "sky.glsl", "src/game.ts", "wood.png"].map((name) =>
			join(projectFolder, name),
		),
	);
});

test("a script that opens levels is looked through without the scripts of others", async () => {
	// This closes a circle: game.ts imports base.ts, which imports the index, which names game.ts
	// again. With `forInspector` the index is replaced by an empty `scriptsMap`.
	const index = createScriptIndex(["game.ts"]);
	writeFileSync(join(projectFolder, "src/scripts.ts"), index);
	writeFileSync(
		join(projectFolder, "src/base.ts"),
		'import { scriptsMap } from "./scripts"; export class Base { open = () => scriptsMap; }',
	);
	await bundle('import { Base } from "./base"; export default class Door extends Base {}', { forInspector: true });
	// Door is the only class here that extends another. The pattern also takes a class without a
	// name, since the bundler may move the name elsewhere.
	expect(readFileSync(join(projectFolder, "game.cjs"), "utf8").match(/class( \w+)? extends/g)).toHaveLength(1);
	rmSync(join(projectFolder, "src/scripts.ts"));
});

test.runIf(process.platform === "linux")("a script of a project that can only be read hands over its code", async () => {
	writeFileSync(join(projectFolder, "src/looked-at.ts"), 'export const speed = "fast";');
	const codes: string[] = [];
	const request = { entryPoints: [join(projectFolder, "src/looked-at.ts")], projectFolder, forInspector: true };
	// Nobody can write there, not even an administrator.
	await bundleScripts({ ...request, outfile: "/sys/.kvleditor/scripts/a.cjs", onRefused: (code) => codes.push(code) });
	// Exactly one call, because `forInspector` leaves out the source map. Each output file that
	// can't be written is handed over by itself.
	expect(codes).toEqual([expect.stringContaining('"fast"')]);
});

test("the variables of a game count as they are when it is compiled", async () => {
	for (const server of ["https://first.example", "https://second.example"]) {
		// Both rounds write to the same files, so settings remembered from the first round would
		// show up in the second.
		writeFileSync(join(projectFolder, ".env"), `VITE_SERVER=${server}\nSPACE_SECRET=secret`);
		await bundle(
			"export const all = import.meta.env; export const { VITE_SERVER } = all; export const server = import.meta.env.VITE_SERVER;",
		);
		const game = createRequire(import.meta.url)(join(projectFolder, "game.cjs"));
		// The variable is reached in three ways: taken out of the whole object, as part of that
		// object, and directly.
		expect(game).toMatchObject({ VITE_SERVER: server, server, all: { DEV: true } });
		expect(game.all.SPACE_SECRET).toBeUndefined();
	}
});

// Columns count from 0: `import gone from ` has 17 characters, so the quote stands at 17. Only a
// bare name like "nowhere" gets the question about the package; the `$` makes sure that paths
// don't.
test.each([
	["./gone", /^src\/game\.ts:1:17: ERROR: Could not resolve "\.\/gone"$/m],
	["./gone.png", /^src\/game\.ts:1:17: ERROR: Could not resolve "\.\/gone\.png"$/m],
	["nowhere", /^src\/game\.ts:1:17: ERROR: Could not resolve "nowhere"\. Is this package installed in the project\?$/m],
])("an import of %s that leads nowhere is named with its place", async (name, message) => {
	await expect(bundle(`import gone from "${name}"; console.log(gone);`)).rejects.toThrow(message);
});

test("a module knows its URL also where an agent's script and a game are compiled at once", async () => {
	const path = join(projectFolder, "src/place.ts");
	writeFileSync(path, "export const url = import.meta.url;");
	const outfiles = ["first", "second"].map((name) => join(projectFolder, `${name}.cjs`));
	// Both calls write the same src/game.ts, so their source has to be the same; only the output
	// files differ.
	await Promise.all(outfiles.map((outfile) => bundle('export { url } from "./place";', { outfile })));
	const url = pathToFileURL(path).href;
	expect(outfiles.map((outfile) => createRequire(import.meta.url)(outfile).url)).toEqual([url, url]);
});

test.each(["hud.css", "hud.module.css"])("%s is shown in the game's page, with the files that it names", async (name) => {
	// round.woff2 exists and round.eot doesn't. The first becomes an absolute path that keeps its
	// `?v=4.7.0`, the second stays as it is written.
	writeFileSync(join(projectFolder, "round.woff2"), "");
	const font = "@font-face { src: url(round.eot?#iefix), url(round.woff2?v=4.7.0) }";
	const rules = "p { background: url(/heart.svg); mask: url(/icons.svg#star); cursor: url(/api/pointer) } .title { color: red }";
	writeFileSync(join(projectFolder, name), `@import "/theme.css"; ${font} ${rules}`);
	const styles: { textContent: string }[] = [];
	vi.stubGlobal("document", { createElement: () => ({}), head: { append: (style: { textContent: string }) => styles.push(style) } });
	const source = `import * as all from "../${name}"; export const names = all.default;`;
	expect(await bundle(source, { hasPage: true })).toContain(join(projectFolder, name));
	// A CSS module exports its new class names, so `title` is looked up there. For the plain sheet
	// the name falls back to "title", as written in the rule.
	const { names } = createRequire(import.meta.url)(join(projectFolder, "game.cjs"));
	const { title = "title" } = names ?? {};
	const [{ textContent }] = styles as [{ textContent: string }];
	for (const text of [
		"/theme.css",
		"round.eot?#iefix",
		`${pathToFileURL(projectFolder).pathname}/round.woff2?v=4.7.0`,
		"/heart.svg",
		"/api/pointer",
		`.${title} {`,
	]) {
		expect(textContent).toContain(text);
	}
	await bundle(source);
	// `bundle` has cleared the cache, so the code really runs again, with the same `document` in
	// place. A style added now would make two.
	createRequire(import.meta.url)(join(projectFolder, "game.cjs"));
	expect(styles).toHaveLength(1); // the editor's page shows none
	vi.unstubAllGlobals();
});

/** Runs a compiled file with the modules of Node.js that a game's page has. */
function runInPage(file: string): { default: unknown } {
	// The compiled code replaces `module.exports`, so it is read from `module` after the run.
	// Globals of Node.js such as `process` remain visible to the code; only `require` is narrowed,
	// to `join` of node:path.
	const module = { exports: {} as { default: unknown } };
	const require = (name: string) => {
		if (name !== "node:path") {
			throw new Error(`Cannot find module '${name}'`);
		}
		return { join };
	};
	new Function("module", "require", readFileSync(file, "utf8"))(module, require);
	return module.exports;
}

// In the first case index.js is empty, so "page" can only come from the `default` condition. "tty"
// turns into an empty module instead of an error, hence no keys. `process` exists in this test
// run, but `process.versions` is compiled to `{}`, so its `node` is undefined. The package named
// "events" wins over the module of Node.js with that name.
test.each([
	["has an edition for browsers", "", { exports: { node: "./index.js", default: "./page.js" } }, "page"],
	["asks for a module that only Node.js has", 'module.exports = Object.keys(require("tty"));', {}, []],
	["asks for a module of Node.js that the page offers", 'import { join } from "node:path"; export default join("a", "b");', {}, "a/b"],
	["asks whether it runs in Node.js", 'module.exports = typeof process === "object" && process.versions?.node;', {}, undefined],
	["is called like a module of Node.js", 'module.exports = "installed";', { name: "events" }, "installed"],
	["wants its bundler's settings", "module.exports = [__VUE_OPTIONS_API__, __VUE_PROD_DEVTOOLS__];", {}, [true, false]],
])("a game gets what it gets in a browser from a package that %s", async (_, source, manifest, expected) => {
	const { name } = { name: "some-package", ...manifest };
	const folder = join(projectFolder, "node_modules", name);
	mkdirSync(folder, { recursive: true });
	writeFileSync(join(folder, "package.json"), JSON.stringify(manifest));
	writeFileSync(join(folder, "index.js"), source);
	// Written in every case, though only the first manifest leads to it; the others fall back to
	// index.js.
	writeFileSync(join(folder, "page.js"), 'module.exports = "page";');
	await bundle(`export { default } from "${name}";`, { hasPage: true });
	expect(runInPage(join(projectFolder, "game.cjs")).default).toEqual(expected);
});

test("the workers of a game are compiled with all that they import", async () => {
	// The editor's engine is left out of the game's file, but a worker packs its own copy, and
	// this is the one it finds.
	mkdirSync(join(projectFolder, "node_modules/korvale"), { recursive: true });
	writeFileSync(join(projectFolder, "node_modules/korvale/index.js"), "exports.version = 7;");
	const write = (name: string, text: string) => writeFileSync(join(projectFolder, "src", name), text);
	write("steps.ts", "export enum Steps { One = 1 }");
	write("inner.ts", 'import { Steps } from "./steps"; postMessage(Steps.One);');
	write("outer.ts", 'import { version } from "korvale"; postMessage(version); new Worker(new URL("inner.ts", import.meta.url));');
	// The worker in the comment names a file that doesn't exist, so taking it for a real one would
	// fail the compilation. "node:path" must not turn up among the sources.
	const source = `
		import "node:path";
		import Inner from "./inner.ts?worker";
		// new Worker(new URL("./gone.ts", import.meta.url));
		export default [new Worker(new URL('./outer.ts', import.meta.url), { type: "module" }), new Inner({ name: "second" })];`;
	const sources = await bundle(source, { hasPage: true });
	expect(sources.map((path) => relative(projectFolder, path)).sort()).toEqual([
		"node_modules/korvale/index.js",
		"src/game.ts",
		"src/inner.ts",
		"src/outer.ts",
		"src/steps.ts",
	]);

	const said: unknown[] = [];
	// Runs the worker's code at once inside the constructor, so the order of `said` is fixed. A
	// worker started by a worker comes back to this class through `scope`.
	class Worker {
		constructor(url: string | URL, options?: object) {
			said.push(options);
			const code = readFileSync(fileURLToPath(new URL(url, "file://")), "utf8");
			const postMessage = (message: unknown) => said.push(message);
			const scope = { Worker, postMessage, addEventListener: () => {}, BroadcastChannel: class {}, console: {} };
			new Function(...Object.keys(scope), code)(...Object.values(scope));
		}
	}
	vi.stubGlobal("Worker", Worker);
	runInPage(join(projectFolder, "game.cjs"));
	vi.unstubAllGlobals();
	// outer.ts is started with its type and posts 7, then starts inner.ts without options, which
	// posts 1. After that the game starts inner.ts itself, with a name, and 1 follows again.
	expect(said).toEqual([{ type: "module" }, 7, undefined, 1, { name: "second" }, 1]);

	// The mistake is in a file that only the workers import, so the game's own part compiles
	// before the whole fails.
	write("steps.ts", "export enum Steps {");
	await expect(bundle(`export const isNewer = true;${source}`, { hasPage: true })).rejects.toThrow(/^src\/steps\.ts:1:\d+: ERROR/m);
	expect(readFileSync(join(projectFolder, "game.cjs"), "utf8")).not.toContain("isNewer"); // it would run with the former workers
});
