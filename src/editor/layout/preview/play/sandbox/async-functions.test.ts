/*
 * Checks that async functions compiled by the bundler still pass for async ones. The same
 * questions about the same values are put into a script that is bundled and run in a separate
 * context patched by `recognizeAsyncFunctions`, and are also evaluated uncompiled in the test's
 * own realm. The two sets of answers must agree.
 */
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

/**
 * Kept as source texts so that they can be both bundled and evaluated as they are. The first four
 * are async and the rest are not; the last test line relies on the positions of 0 and 4.
 */
const values = [
	"async (x) => x * 2",
	"async function ({ x } = {}, ...rest) { await x; }",
	"class { static async load(path) { await path; } }.load",
	"class { static async load() { return super.toString(); } }.load.bind(null)",
	"(x) => x * 2",
	"(x) => async () => x",
	"function () { return (async () => 1)(); }",
	"class { async load() {} }",
	"Object.assign(class {}, { [Symbol.toStringTag]: 'Door' })",
	"Object.create(class {})",
];

/** How packages ask whether a value is an async function. */
const questions = [
	"Object.prototype.toString.call(value)",
	"value.constructor.name",
	"value instanceof (async () => {}).constructor",
	"Object.getPrototypeOf(value) === Object.getPrototypeOf(async function () {})",
	"Reflect.getPrototypeOf(value) === Reflect.getPrototypeOf(async function () {})",
];

/** Each question is asked of new values. */
const ask = `{ ${questions.map((question) => `${JSON.stringify(question)}: [${values}].map((value) => ${question})`)} }`;

/**
 * `answers` holds, for each question, one answer per entry of `values`, in the same order.
 */
let game: { answers: Record<string, unknown[]>; made: Promise<unknown> };
beforeAll(async () => {
	const [source, outfile] = ["game.ts", "game.cjs"].map((name) => join(projectFolder, name)) as [string, string];
	writeFileSync(
		source,
		`const AsyncFunction = Object.getPrototypeOf(async function () {}).constructor;
		export const made = new AsyncFunction("return await 7")();
		export const answers = ${ask};`,
	);
	await bundleScripts({ projectFolder, entryPoints: [source], outfile, ownPromise: true, hasPage: true });
	const page = runInContext("globalThis", createContext()) as PageWindow;
	// Must come before the bundle runs, because the script asks its questions while it is being
	// evaluated.
	recognizeAsyncFunctions({ page });
	const module = { exports: {} as typeof game };
	page.eval(`(module) => {${readFileSync(outfile, "utf8")}}`)(module);
	game = module.exports;
});

test.each(questions)("%s tells packages of a played game what it tells them in a browser", (question) => {
	const inBrowser = new Function(`return ${ask}`)()[question] as unknown[];
	// Keyed by source text, so that a failed comparison names the value concerned.
	const byValue = (answers: unknown[]) => Object.fromEntries(values.map((value, index) => [value, answers[index]]));
	expect(byValue(game.answers[question]!)).toEqual(byValue(inBrowser));
	// Guards against a question that answers alike for async and plain arrows, which would make
	// the comparison above prove nothing.
	expect(inBrowser[0]).not.toEqual(inBrowser[4]);
});

test("a game makes an async function of a text, as libraries do that run code in attributes", async () => {
	expect(await game.made).toBe(7);
});
