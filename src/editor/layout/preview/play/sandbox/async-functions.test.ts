import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createContext, runInContext } from "node:vm";
import type { PageWindow } from "desktop-shell/page";
import { afterAll, beforeAll, expect, test } from "vitest";
import { bundleScripts } from "../../../../../tools/scripts/bundle-scripts.ts";
import { recognizeAsyncFunctions } from "./async-functions.ts";

const projectFolder = mkdtempSync(join(tmpdir(), "async-"));
afterAll(() => rmSync(projectFolder, { recursive: true }));

const asked = {
	"async (x) => x * 2": "AsyncFunction",
	"async function ({ x } = {}, ...rest) { await x; }": "AsyncFunction",
	"class { static async load(path) { await path; } }.load": "AsyncFunction",
	"class { static async load() { return super.toString(); } }.load.bind(null)": "AsyncFunction",
	"(x) => x * 2": "Function",
	"(x) => async () => x": "Function",
	"function () { return (async () => 1)(); }": "Function",
	"class { async load() {} }": "Function",
	"Object.assign(class {}, { [Symbol.toStringTag]: 'Door' })": "Door",
	"Object.create(class {})": "Object",
};

let game: { classes: Record<string, string>; made: Promise<unknown> };
beforeAll(async () => {
	const [source, outfile] = ["game.ts", "game.cjs"].map((name) => join(projectFolder, name)) as [string, string];
	const entries = Object.keys(asked).map((code) => `[${JSON.stringify(code)}, (${code})]`);
	writeFileSync(
		source,
		`const AsyncFunction = Object.getPrototypeOf(async function () {}).constructor;
		export const made = new AsyncFunction("return await 7")();
		export const classes = Object.fromEntries(
			[${entries.join(", ")}].map(([code, value]) => [code, Object.prototype.toString.call(value)]),
		);`,
	);
	await bundleScripts({ projectFolder, entryPoints: [source], outfile, ownPromise: true, hasPage: true });
	const page = runInContext("globalThis", createContext()) as PageWindow;
	recognizeAsyncFunctions({ page });
	const module = { exports: {} as typeof game };
	page.eval(`(module) => {${readFileSync(outfile, "utf8")}}`)(module);
	game = module.exports;
});

test.each(Object.entries(asked))("%s is of the class %s in a played game, as in a browser", (code, name) => {
	expect(game.classes[code]).toBe(`[object ${name}]`);
	expect(Object.prototype.toString.call(new Function(`return (${code})`)())).toBe(`[object ${name}]`);
});

test("a game makes an async function of a text, as libraries do that run code in attributes", async () => {
	expect(await game.made).toBe(7);
});
