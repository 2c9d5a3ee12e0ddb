import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import * as korvale from "korvale";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { shell } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import type { Editor } from "../../editor/main.tsx";
import { askForTrust } from "../../project/load/trust.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { bundleScripts } from "../../tools/scripts/bundle-scripts.ts";
import type { CompileScriptOptions } from "../../tools/scripts/compile-script.ts";
import { UniqueNumber } from "../../tools/tools.ts";
import { getEditState } from "../../tools/undoredo.ts";
import { MCPEndpoints } from "../endpoints.ts";
import { agentScriptsHandlers } from "./agent-scripts.ts";

/**
 * Vitest moves `vi.mock` above the imports, so what its factory uses has to be hoisted as well.
 */
const page = vi.hoisted(() => ({ provided: {} as Record<string, unknown>, endLoop: null as (() => void) | null }));

vi.mock("desktop-shell/page", async () => ({
	...(await import("../../../tests/support/file-shell.ts")),
	currentWindow: {
		// Only keeps the callback, so a test decides itself when a loop counts as endless.
		endLoops(onEnded: () => void) {
			page.endLoop = onEnded;
			return () => {};
		},
	},
	modules: {
		// Runs the file as the body of a function whose parameters are the names in `outer`.
		// `globals` is spread last, so it can replace `require` or `module`. Each call starts with
		// new, empty exports, so nothing is left over from an earlier run.
		requireAnew(path: string, globals: Record<string, unknown>) {
			const module = { exports: {} };
			const outer = { module, exports: module.exports, require: (name: string) => page.provided[name], ...globals };
			new Function(...Object.keys(outer), readFileSync(path, "utf8"))(...Object.values(outer));
			return module.exports;
		},
	},
}));
vi.mock("../../project/load/trust.ts", () => ({ askForTrust: vi.fn(async () => true) }));
/** The worker's own work, without a worker. */
vi.mock("../../tools/scripts/compile-script.ts", () => ({
	// The project folder is worked out at each call, because `beforeEach` sets another path for
	// every test.
	compileScript: (options: CompileScriptOptions) => bundleScripts({ ...options, projectFolder: dirname(projectConfiguration.path!) }),
}));

let project: string;
let editor: Editor;
let scene: korvale.Scene;

const call = async (name: keyof typeof agentScriptsHandlers, data: object = {}) =>
	(await agentScriptsHandlers[name](scene, data, { editor })) as korvale.PlainRecord;
const run = async (content: string, name?: string) => (await call("run_agent_script", { content, name }))["result"];

beforeEach(() => {
	project = mkdtempSync(join(tmpdir(), "agent-scripts-"));
	shell.reset();
	// No such file is written. The path only tells which folder is the project's.
	projectConfiguration.path = join(project, "project.kvleditor");
	const made = createSceneEditor();
	editor = made.editor as Editor;
	scene = made.scene;
	Object.assign(editor.layout, { assets: { refresh: vi.fn() } });
	page.provided = { korvale, "korvale-editor": { UniqueNumber } };
});

afterEach(() => rmSync(project, { recursive: true }));

test("the example that agents read runs as it stands there", async () => {
	const { reference } = await call("get_editor_api");
	// Takes the code between the "## Example" heading and the next heading: from the first
	// "import" after a blank line to a closing brace at the start of a line. The `s` flag lets the
	// dot match line breaks.
	const example = /## Example.*?\n\n(import .*?\n})\n\n##/s.exec(reference)![1]!;
	// A mesh of the right name but without geometry has to be turned down. It is disposed
	// afterwards, so that the name leads to the box.
	const rootOfModel = new korvale.Mesh("Tree", scene);
	expect(await run(example)).toBe('There is no mesh named "Tree" with geometry.');
	rootOfModel.dispose();
	const tree = korvale.MeshBuilder.CreateBox("Tree", {}, scene);
	tree.parent = new korvale.TransformNode("forest", scene);
	expect(await run(example)).toBe("Scattered 200 trees.");
	const instances = scene.meshes.filter((mesh) => mesh !== tree);
	expect(instances).toHaveLength(200);
	// Two copies with the same id would make the set smaller than 200.
	expect(new Set(instances.map(({ id }) => id)).size).toBe(200);
	expect(instances.every(({ parent }) => parent === tree.parent)).toBe(true);
});

test("what a script makes casts shadows, like all that other tools make", async () => {
	const sun = new korvale.DirectionalLight("sun", new korvale.Vector3(0, -1, 0), scene);
	const { renderList } = new korvale.ShadowGenerator(64, sun).getShadowMap()!;
	const names = ["crate", "barrel"].map((name) => `MeshBuilder.CreateBox("${name}", {}, layout.preview.scene);`);
	// The script never touches the render list, so what is found there was added by the tool that
	// ran it.
	await run(`import { MeshBuilder } from "korvale";\nexport function main({ layout }) { ${names.join(" ")} }`);
	expect(renderList!.map(({ name }) => name)).toEqual(["crate", "barrel"]);
});

test("agents read only of packages that there are", async () => {
	const { reference } = await call("get_editor_api");
	const [line] = /^- Beside it: .*$/m.exec(reference)!;
	const packages = [...line.matchAll(/"(.+?)"/g)].map(([, name]) => name!);
	expect(packages).toContain("korvale-gui");
	// The path is relative to the working directory, so the tests have to start in the folder that
	// contains "packages".
	expect(packages.filter((name) => !existsSync(`packages/${name}`))).toEqual([]);
});

// Leading dots and slashes go, a backslash counts as a slash, and ".js" is added unless the name
// ends with just that in lower case: "/FOREST.JS" becomes "FOREST.JS.js".
test.each([
	["forest", "agentdata/forest.js"],
	["./forest", "agentdata/forest.js"],
	[".//trees\\oak.js", "agentdata/trees/oak.js"],
	["/FOREST.JS", "agentdata/FOREST.JS.js"],
])("the script %s lies at %s", async (name, path) => {
	expect(await call("list_agent_scripts")).toEqual({ scripts: [] });
	expect(await call("write_agent_script", { name, content: "" })).toEqual({ path });
	expect(await call("list_agent_scripts")).toEqual({ scripts: [{ name: path.split("/").at(-1), path }] });
	expect(existsSync(join(project, "agentdata/.made-for-agents"))).toBe(true);
});

test("a folder of the user's own isn't marked as the agents'", async () => {
	mkdirSync(join(project, "agentdata"));
	await call("write_agent_script", { name: "a", content: "" });
	expect(existsSync(join(project, "agentdata/.made-for-agents"))).toBe(false);
});

test("each run runs the script's own, latest text", async () => {
	const returning = (value: string) => `export const main = async (editor) => ${value};`;
	expect(await call("run_agent_script", { content: returning("42") })).toEqual({
		ran: true,
		script: "agentdata/agent-script.js",
		result: 42,
	});
	// The editor can't be passed on as a result, and the agent gets null instead of an error.
	expect(await run(returning("editor"))).toBe(null);
	// Both run at the same time, and their names differ only in "/" and "_". Each must get its own
	// result, even if a slash were replaced in some file name.
	expect(await Promise.all([run(returning("'a'"), "trees/oak"), run(returning("'b'"), "trees_oak")])).toEqual(["a", "b"]);
	// Without `content`, the text written by the run before is used again.
	expect(await call("run_agent_script", { name: "trees/oak" })).toMatchObject({ result: "a" });
	// The first waits for the second.
	const first = run("export const main = (editor) => new Promise((resolve) => (editor.goOn = resolve));");
	// Loops until the first script has stored `goOn`, then calls it. If runs were queued one
	// behind the other, neither would end.
	const second = run(
		"export async function main(editor) { while (!editor.goOn) await new Promise(setTimeout); editor.goOn('a'); return 'b'; }",
	);
	expect(await Promise.all([first, second])).toEqual(["a", "b"]);
});

test.each([
	["a script", "run_agent_script", (content: string) => ({ content })],
	["a batch", "execute_batch", (content: string) => ({ actions: Array(9).fill({ endpoint: "run_agent_script", data: { content } }) })],
])("%s that is broken off makes nothing more, however it waits", async (_, tool, toData) => {
	const timers = ["setTimeout(resolve)", "window.requestAnimationFrame(resolve)", "setInterval(resolve, 1)"];
	// Each way of waiting has to be interrupted, also `editor.refresh()`, whose timer belongs to
	// the test and not to the script.
	for (const wait of [...timers.map((timer) => `new Promise((resolve) => ${timer})`), "editor.refresh()"]) {
		const request = new AbortController();
		const before = getEditState();
		// The third call aborts the request from within the running script, so a fourth would show
		// that the loop went on.
		const made = vi.fn(() => made.mock.calls.length === 3 && request.abort(new Error("Enough.")));
		Object.assign(editor, { made, refresh: () => new Promise((resolve) => setTimeout(resolve)) });
		const content = `export async function main(editor) { for (;;) { editor.made(); await ${wait}; } }`;
		const ended = MCPEndpoints[tool]!(scene, toData(content), { editor, signal: request.signal }) as Promise<korvale.PlainRecord>;
		// A single tool rejects, while a batch answers with a list of results. The rejection is
		// put into the shape of a batch, so that one check fits both.
		const answer = await ended.catch((error: Error) => ({ results: [{ error: error.message }] }));
		expect(answer["results"].at(-1).error).toContain("Enough.");
		// Gives a loop that is still alive the time to call `made` again.
		await new Promise((resolve) => setTimeout(resolve, 50));
		expect(made).toHaveBeenCalledTimes(3);
		expect(getEditState(), "what it has made is unsaved").not.toEqual(before);
	}
});

test("a long batch of short actions hears that it is broken off", async () => {
	let now = 0;
	// Every look at the clock finds it a second later, so even short actions seem to take long.
	const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
	onTestFinished(() => clock.mockRestore());
	const request = new AbortController();
	// This timer can only fire once the batch gives up the thread. Without a pause, all 100
	// actions would be over before the abort.
	setTimeout(() => request.abort(new Error("Enough.")));
	const actions = Array(100).fill({ endpoint: "create_primitive_mesh", data: { type: "box" } });
	const { results } = (await MCPEndpoints["execute_batch"]!(scene, { actions }, { editor, signal: request.signal })) as korvale.PlainRecord;
	expect(results.at(-1)).toMatchObject({ ok: false, error: "Enough." });
	// The last result is the failure, and each one before it stands for one box.
	expect(scene.meshes).toHaveLength(results.length - 1);
});

test("failures reach the agent as they are", async () => {
	for (const name of ["../escape.js", "a/../b.js", "a..b.js", "./"]) {
		await expect(run("", name)).rejects.toThrow(`Invalid agent script name: "${name}". Use a simple name`);
	}
	await expect(call("run_agent_script")).rejects.toThrow("Provide a script `name` to run, or inline `content` to write-and-run.");
	await expect(call("write_agent_script", { name: "a" })).rejects.toThrow("`content` (the JavaScript source of the script) is required.");
	await expect(call("run_agent_script", { name: "a" })).rejects.toThrow(
		"Agent script not found: agentdata/a.js. Write it first with write_agent_script.",
	);
	await expect(run("export const a = 1;")).rejects.toThrow('The script must export a "main" function');
	// Columns count from 0 here: in "export const = 1;" the equals sign, where a name should be,
	// has index 13.
	await expect(run("export const = 1;")).rejects.toThrow("agentdata/agent-script.js:1:13");
	await expect(run('export function main() { throw new Error("no wood"); }')).rejects.toThrow("no wood");

	// Applies to the next question only. The refusal has to come before the script is written, so
	// no file may be there.
	vi.mocked(askForTrust).mockResolvedValueOnce(false);
	await expect(run("", "untrusted")).rejects.toThrow("not trusted");
	expect(existsSync(join(project, "agentdata/untrusted.js"))).toBe(false);

	// An earlier run may have left its callback here, which would end the wait below too soon.
	page.endLoop = null;
	// The expectation is attached before the loop is ended, so the rejection finds a handler.
	const endless = expect(run("export const main = () => new Promise(() => {});")).rejects.toThrow("without a pause");
	// While `endLoop` is null, calling it throws, and `waitFor` tries again for up to ten seconds.
	await vi.waitFor(() => page.endLoop!(), 10_000);
	await endless;
	// Comes last because the calls above need an open project. `afterEach` still finds the folder
	// through `project`.
	projectConfiguration.path = null;
	await expect(call("list_agent_scripts")).rejects.toThrow("No project is currently open.");
});
