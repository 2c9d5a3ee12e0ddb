/*
 * Runs the module loader in a page of an opened shell and checks what plug-ins see of it. One
 * shell and one page serve all the tests: each writes files below the shell's folder, then passes
 * a path to a function that runs in the page, and checks what comes back or is thrown. Files stay
 * from one test to the next, so their names have to differ.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openShell, type TestShell, type TestWindow } from "../../testing/open-shell.ts";

let shell: TestShell;
let page: TestWindow;

beforeAll(async () => {
	shell = await openShell();
	page = await shell.open();
});

// When `openShell` fails, `shell` is still undefined, and `?.` avoids a second error on top of the
// first.
afterAll(() => shell?.end());

function write(files: Record<string, string>): string {
	for (const [name, text] of Object.entries(files)) {
		const path = join(shell.folder, name);
		mkdirSync(dirname(path), { recursive: true });
		writeFileSync(path, text);
	}
	return shell.folder;
}

test("a plug-in works with the page's own objects, its packages and Node's modules", async () => {
	const folder = write({
		"plugin/index.js": `
			const engine = require("engine");
			const { add } = require("./maths");
			const { readFileSync } = require("node:fs");
			const path = require("path");
			const { promisify } = require("util");
			exports.main = async () => ({
				same: engine === globalThis.engine,
				deep: require("engine/deep/part") === engine,
				sum: add(1, 2),
				dual: require("dual"),
				inner: require("@scope/old/inner"),
				text: readFileSync(path.join(__dirname, "note.txt"), "utf-8"),
				bytes: [...readFileSync(__dirname + "/note.txt")],
				file: __filename,
				missing: (() => { try { require("missing") } catch (error) { return error.code } })(),
				hash: require("crypto").createHash("md5").update("a").digest("hex"),
				ran: require("child_process").execFileSync("echo", ["a b"]),
				awaited: await promisify(require("child_process").exec)("echo out; echo error >&2"),
			});`,
		"plugin/maths/index.js": "exports.add = (a, b) => a + b;",
		"plugin/note.txt": "hé",
		"node_modules/dual/package.json": '{"exports": {"import": "./no.mjs", "require": "./yes.cjs"}}',
		"node_modules/dual/yes.cjs": 'module.exports = "require";',
		"node_modules/@scope/old/package.json": '{"main": "lib"}',
		"node_modules/@scope/old/inner.json": "[1]",
	});
	// The provider answers whatever starts with "engine", so `engine/deep/part` gives the same
	// object without a search for a file.
	const result = await page.run(({ modules }, folder) => {
		const engine = { name: "engine" };
		Object.assign(globalThis, { engine });
		modules.addProvider((request) => (request.startsWith("engine") ? engine : undefined));
		return (modules.require(`${folder}/plugin`) as { main: () => object }).main();
	}, folder);
	// Without an encoding, `readFileSync` yields bytes: "é" takes two in UTF-8, 195 and 169.
	expect(result).toEqual({
		same: true,
		deep: true,
		sum: 3,
		dual: "require",
		inner: [1],
		text: "hé",
		bytes: [104, 195, 169],
		file: `${folder}/plugin/index.js`,
		missing: "MODULE_NOT_FOUND",
		hash: "0cc175b9c0f1b6a831c399e269772661",
		ran: "a b\n",
		awaited: { stdout: "out\n", stderr: "error\n" },
	});
});

test("call stacks name the file, also with blanks in its path", async () => {
	const folder = write({ "my project/play.cjs": "\n\nmodule.exports = () => new Error('here').stack;" });
	const stacks = await page.run(({ modules }, path) => {
		const frame = document.body.appendChild(document.createElement("iframe")).contentWindow as Window & typeof globalThis;
		const call = (fail: unknown) => (fail as () => string)();
		// In a frame, errors may also come from outside.
		return [call(modules.requireAnew(path, { Error }, frame)), call(modules.requireAnew(path, {}, frame)), call(modules.require(path))];
	}, `${folder}/my project/play.cjs`);
	for (const stack of stacks) {
		expect(stack).toContain(`${folder}/my project/play.cjs:3:`);
	}
});

test("a file is loaded once, until it is forgotten", async () => {
	const path = `${write({ "counted.js": "globalThis.count = (globalThis.count ?? 0) + 1; exports.self = () => require('./counted') === exports;" })}/counted.js`;
	const counts = await page.run(({ modules }, path) => {
		const count = () => (globalThis as unknown as { count: number }).count;
		const first = modules.require(path) as { self: () => boolean };
		modules.require(path);
		const before = count();
		modules.forget(path.replaceAll("/", "\\"));
		modules.require(path);
		// The second run raised the count from 1 to 2 and made new exports. `first` now requires
		// its own file, gets the new ones and answers false.
		const counts = [before, count(), first.self()];
		// Here `globalThis` is a parameter that hides the real one: 7 becomes 8 in `own`, while
		// the page's count stays at 2.
		const own = { count: 7 };
		modules.requireAnew(path, { globalThis: own });
		return [...counts, own.count, count()];
	}, path);
	expect(counts).toEqual([1, 2, false, 8, 2]);
});

test("a module that fails is not kept half loaded", async () => {
	const path = `${write({ "fails.js": "exports.half = true; throw new Error('broken');" })}/fails.js`;
	const load = () => page.run(({ modules }, path) => modules.require(path), path);
	await expect(load()).rejects.toThrow("broken");
	// The failed load has removed its cache entry, so the new text is read without a call of
	// `forget`.
	write({ "fails.js": "exports.whole = true;" });
	expect(await load()).toEqual({ whole: true });
});

// `b` is the fifth character of the second line, where a script can't go on. The same text is no
// JSON either, but for that the loader adds only the path.
test.each([
	["slip.js", ":2:5"],
	["slip.json", ""],
])("the error for a slip of the pen in %s names the file and, for code, the place", async (name, resolvedPath) => {
	const path = `${write({ [name]: "{\n  a b }" })}/${name}`;
	await expect(page.run(({ modules }, path) => modules.require(path), path)).rejects.toThrow(`${path}${resolvedPath}: `);
});
