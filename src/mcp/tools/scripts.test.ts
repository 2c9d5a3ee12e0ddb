/*
 * Runs the script tools against real files in a temporary project and a real scene holding one
 * node, "door". The desktop shell is replaced by one that works on files, and the worker that
 * reads script properties by the same steps run in this process. Before each test the folders, the
 * editor and the scene are made anew, and the shared variables point to them. The tests call
 * handlers by name through call(), then compare the answers, the files on disk and the metadata of
 * the door.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { AnimationGroup, type Node, type PlainRecord, type Scene, TransformNode } from "korvale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { application, shell } from "../../../tests/support/file-shell.ts";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import type { Editor } from "../../editor/main.tsx";
import { SceneLinkNode } from "../../kinds/scene-link/scene-link-node.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { isProjectTrusted } from "../../tools/project-trust.ts";
import { giveToLink } from "../../tools/scene/contents.ts";
import { scriptValuesHandlers } from "./script-values.ts";
import { scriptsHandlers } from "./scripts.ts";

// Vitest moves these mocks above the imports, so the handlers get the replacement too. It is the
// module imported above as well, so what a test sets on shell or application is what the handlers
// see.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
// Projects count as trusted unless a test overrides one call.
vi.mock("../../tools/project-trust.ts", () => ({ isProjectTrusted: vi.fn(async () => true) }));
/** The worker's own work, without a worker. As there, requests wait for each other. */
vi.mock("../../tools/scripts/read-properties.ts", () => {
	// End of the queue: each new request is chained to it.
	let last: Promise<unknown> = Promise.resolve();
	const read = async (source: string, outfile: string) => {
		const { bundleScripts } = await import("../../tools/scripts/bundle-scripts.ts");
		const { extractProperties } = await import("../../tools/scripts/extract-properties.ts");
		const { prepareRequire } = await import("../../tools/scripts/script-modules.ts");
		// The project is two folders above the one that holds the output: for "p/a/b/door.js" the
		// folder is "p/a/b", and "../.." leads to "p".
		await bundleScripts({ entryPoints: [source], outfile, projectFolder: join(dirname(outfile), "../.."), forInspector: true });
		const code = readFileSync(outfile, "utf8");
		// Only running the bundled code is caught here and told as a problem. A failed bundling
		// rejects the promise instead, so the two kinds of error reach the caller by different
		// ways.
		try {
			return { output: extractProperties(code, outfile, await prepareRequire(code, outfile)) };
		} catch (error) {
			return { output: null, problem: (error as Error).message };
		}
	};
	return {
		readScriptProperties(source: string, outfile: string) {
			const job = last.then(() => read(source, outfile));
			// The queue swallows the failure so that later requests still run; the caller gets it
			// from the job itself.
			last = job.catch(() => {});
			return job;
		},
	};
});

const handlers = { ...scriptsHandlers, ...scriptValuesHandlers };
let top: string;
let project: string;
let editor: Editor;
let scene: Scene;
let door: Node;

/**
 * Scene and editor are read at the time of the call, so each test uses the ones made for it.
 */
const call = async (name: keyof typeof handlers, data: object = {}) => (await handlers[name](scene, data, { editor })) as PlainRecord;
const read = (path: string) => readFileSync(join(project, path), "utf8");

beforeEach(() => {
	top = mkdtempSync(join(tmpdir(), "scripts-"));
	project = join(top, "project");
	// "srcbackup" starts with the letters of "src", to catch a check that compares only the
	// beginning of a path.
	for (const folder of ["src", "srcbackup", "assets"]) {
		mkdirSync(join(project, folder), { recursive: true });
	}
	shell.reset();
	// The trash lies beside the project, within the folder that is deleted after the test.
	shell.trash = join(top, "trash");
	mkdirSync(shell.trash);
	// create_script reads its template from "assets" in this folder, so the tests must be started
	// where that folder is.
	application.folder = process.cwd();
	projectConfiguration.path = join(project, "project.kvleditor");
	const made = createSceneEditor();
	editor = made.editor as Editor;
	scene = made.scene;
	door = new TransformNode("door", scene);
});

// Removes the link made in one of the tests without following it.
afterEach(() => rmSync(top, { recursive: true }));

test("scripts are made, written, read and listed", async () => {
	expect(await call("list_scripts")).toEqual({ scripts: [] });
	// The backslashes come back as slashes. The class name holds "$&", which must arrive in the
	// file unchanged.
	expect(await call("create_script", { path: "src\\ai\\door.ts", className: "$&Door" })).toEqual({ path: "src/ai/door.ts" });
	expect(read("src/ai/door.ts")).toContain("class $&Door {");
	await call("write_script", { path: "src/ai/door.ts", content: "// mine" });
	// Creating over a script that exists replaces it, and the text written before is then in the
	// trash.
	await call("create_script", { path: "src/ai/door.ts" });
	expect(read("src/ai/door.ts")).toContain("class MyScriptComponent {");
	expect(readFileSync(join(shell.trash!, "door.ts"), "utf8")).toBe("// mine");
	// Without content the script becomes empty, and it is the template's text that lands in the
	// trash.
	await call("write_script", { path: "src/ai/door.ts" });
	expect(readFileSync(join(shell.trash!, "door.ts"), "utf8")).toContain("class MyScriptComponent {");

	// An absolute path is fine as long as it leads into the sources.
	await call("write_script", { path: join(project, "src/types.d.ts") });
	await call("write_script", { path: "src/.cache/a.ts" });
	// So is a path with ".." that ends up inside them again.
	expect(await call("read_script", { path: "src/../src/types.d.ts" })).toEqual({ content: "" });
	const { scripts } = await call("list_scripts");
	expect(scripts).toHaveLength(2);
	expect(scripts).toContainEqual({ name: "door.ts", path: "src/ai/door.ts" });

	// The folder is refused before anything in it changes.
	await expect(call("create_script", { path: "src/ai" })).rejects.toThrow("is a folder");
	expect(readdirSync(join(project, "src/ai"))).toEqual(["door.ts"]);
});

test("nothing outside the sources is read or made", async () => {
	// Through this link a path that begins with "src/" leads out of the project.
	symlinkSync(top, join(project, "src/out"));
	writeFileSync(join(project, "srcbackup/a.ts"), "");
	// In turn: out by "..", a folder with a similar name, an absolute path, out through the link,
	// and no path.
	for (const path of ["src/../a.ts", "srcbackup/a.ts", join(top, "a.ts"), "src/out/a.ts", ""]) {
		for (const name of ["create_script", "write_script", "read_script", "attach_script", "detach_script"] as const) {
			await expect(call(name, { nodeName: "door", path })).rejects.toThrow(`Scripts must live under "src/". Got: ${path}`);
		}
	}
	// Both the absolute path and the one through the link would have put their file here.
	expect(existsSync(join(top, "a.ts"))).toBe(false);
	await expect(call("read_script", { path: "src/none.ts" })).rejects.toThrow("Script not found: src/none.ts");
	projectConfiguration.path = null;
	await expect(call("read_script", { path: "src/none.ts" })).rejects.toThrow("No project is currently open.");
});

/**
 * The body stands on the second line of the file, which is why a compile error in it is expected
 * at "door.ts:2".
 */
const write = (body: string) =>
	call("write_script", {
		path: "src/door.ts",
		content: `import * as show from "korvale-editor-tools";\nexport default class { ${body} }`,
	});

test("a script is attached once, and tells its properties or why it can't", async () => {
	await write('@show.visibleAsNumber("Speed", { min: 1 }) speed = 3;');
	const attach = () => call("attach_script", { nodeName: "door", path: "src/door.ts" });
	// Both calls wait for the file before they look for an attachment; the second must then find
	// the first one's entry and not add its own.
	const [answer] = await Promise.all([attach(), attach()]);
	const speed = { key: "speed", type: "number", label: "Speed", min: 1, value: 3 };
	expect(answer).toMatchObject({ name: "door", script: { path: "src/door.ts", enabled: true, properties: [speed] } });
	expect(door.metadata!.scripts).toEqual([{ _id: expect.any(String), enabled: true, key: "door.ts" }]);

	const explain = async () => (await call("list_attached_scripts", { nodeName: "door" }))["scripts"][0];
	// A field without its value can't be bundled, so the message names the file and the line.
	await write("speed = ");
	expect(await explain()).toMatchObject({
		properties: [],
		compileError: expect.stringMatching(/^Failed to compile "src\/door.ts":\n.*door\.ts:2/s),
	});
	// This one bundles well but throws as soon as the class is defined, which takes the other way
	// for errors.
	await write('static a = (() => { throw new Error("no such luck") })()');
	expect(await explain()).toMatchObject({ compileError: expect.stringContaining("no such luck") });
	// Holds for the next call only; after it the project is trusted again.
	vi.mocked(isProjectTrusted).mockResolvedValueOnce(false);
	expect(await explain()).toMatchObject({ compileError: expect.stringContaining("not trusted") });

	// Detaching a script that isn't attached is no error, even if there is no such file.
	await call("detach_script", { nodeName: "door", path: "src/other.ts" });
	expect(door.metadata!.scripts).toHaveLength(1);
	await call("detach_script", { nodeName: "door", path: "src/door.ts" });
	// With its last script gone, the node keeps no empty list.
	expect(door.metadata!.scripts).toBeUndefined();
});

/**
 * Covers each type that can be converted. The order matters: the texture is looked up as the last
 * property, and the message for an unknown key is expected to start with the number and the
 * boolean. Only the string has a label, for the test that finds it by one.
 */
const properties = `
	@show.visibleAsNumber() number = 1;
	@show.visibleAsBoolean() boolean = true;
	@show.visibleAsString("The Text") string = "";
	@show.visibleAsVector2() vector2 = [0, 0];
	@show.visibleAsVector3() vector3 = [0, 0, 0];
	@show.visibleAsColor3() color3 = [0, 0, 0];
	@show.visibleAsColor4() color4 = [0, 0, 0, 0];
	@show.visibleAsKeyMap() keymap = 0;
	@show.visibleAsEntity("node") node;
	@show.visibleAsEntity("animationGroup") group;
	@show.visibleAsEntity("particleSystem") particles;
	@show.visibleAsAsset("material") material;
	@show.visibleAsAsset("json") data;
	@show.visibleAsTexture() texture;`;

test("each type of property takes what agents write, and refuses the rest with a reason", async () => {
	await write(properties);
	writeFileSync(join(project, "assets/wood.material"), "{}");
	writeFileSync(join(project, "assets/wood.json"), "{}");
	const group = new AnimationGroup("Open", scene);
	const [yard, hinge] = [new SceneLinkNode("yard", scene), new TransformNode("hinge", scene)];
	// The hinge now belongs to the link, so its path is made of both IDs, while the path of the
	// door is its own ID alone.
	giveToLink([hinge], yard);
	const hingePath = `${yard.id}/${hinge.id}`;
	const set = (key: string, value: unknown) => call("set_script_exported_value", { nodeName: "door", path: "src/door.ts", key, value });
	await expect(set("number", 1)).rejects.toThrow('Script "src/door.ts" is not attached to node "door".');
	await call("attach_script", { nodeName: "door", path: "src/door.ts" });
	// Gives null both for a saved null and for a property with nothing saved.
	const saved = (key: string) => door.metadata!.scripts[0].values[key]?.value ?? null;

	// The rows run in this order on the same script: "yes" saves false, then "true" equals the
	// script's own default and leaves nothing saved.
	const good: [key: string, value: unknown, saved: unknown][] = [
		["number", "2.5 m", 2.5],
		["boolean", "yes", false],
		["boolean", "true", null], // as the script says
		["vector2", { x: 1, y: 2 }, [1, 2]],
		["vector3", [1, 2, 3, 4], [1, 2, 3]],
		["vector3", "[1, 2, 3]", [1, 2, 3]],
		["color3", "#FF800000", [1, 128 / 255, 0]],
		["color4", "#ff0000", [1, 0, 0, 1]],
		["color4", "#ff000080", [1, 0, 0, 128 / 255]],
		["keymap", "w", 87],
		["keymap", "Shift", 16],
		["keymap", 65, 65],
		["node", "hinge", hingePath],
		["node", hingePath, hingePath],
		["node", "door", door.id],
		["node", null, null],
		["group", group.uniqueId, "Open"],
		["material", "./assets/wood.material", "assets/wood.material"],
		["data", "assets/wood.json", "assets/wood.json"],
		["texture", null, null],
	];
	for (const [key, value, expected] of good) {
		await set(key, value);
		expect(saved(key), key).toEqual(expected);
	}
	// Found by its label, and the number is saved as text.
	await set("The Text", 12);
	expect(saved("string")).toBe("12");
	// The image doesn't exist and is taken all the same. The answer shows just its path, while the
	// metadata holds the whole record.
	const { script } = await set("texture", "assets/none.png");
	expect(script.properties.at(-1)).toMatchObject({ key: "texture", value: "assets/none.png" });
	expect(saved("texture")).toMatchObject({ name: "assets/none.png", uniqueId: expect.any(Number) });
	// The texture made for the description must not stay in the scene.
	expect(scene.textures).toEqual([]);

	const before = JSON.stringify(door.metadata);
	// Each reason needs to be only a part of the message, so the long list of properties in the
	// last row can be cut short.
	const bad: [key: string, value: unknown, reason: string][] = [
		["number", "fast", 'Invalid number: "fast".'],
		["vector3", [1, 2], "Invalid vector3: [1,2]. Give an array of 3 numbers, or an object { x, y, z }."],
		["color4", { r: 1 }, 'Invalid color4: {"r":1}. Give an array of 4 numbers, or an object { r, g, b, a }.'],
		["keymap", "Hyper", 'Unknown key "Hyper".'],
		["keymap", true, 'Invalid key: true. Give a key like "w" or "Space", or a key code.'],
		["node", "window", "Node not found: window"],
		["group", "Close", "Animation group not found: Close. Available: Open."],
		["particles", "fire", "Particle system not found: fire."],
		["material", "assets/wood.json", '"assets/wood.json" is not a material asset: expected a .material file.'],
		["data", "assets/wood.material", '"assets/wood.material" is not a json asset: expected a .json file.'],
		["material", "assets/none.material", "Asset not found in the project: assets/none.material."],
		["material", "../wood.material", "Asset not found in the project: ../wood.material."],
		["texture", "../a.png", 'Invalid texture: "../a.png".'],
		["weight", 1, 'Script "src/door.ts" has no property "weight" shown in the inspector. Available: number (number), boolean (boolean)'],
	];
	for (const [key, value, reason] of bad) {
		await expect(set(key, value)).rejects.toThrow(reason);
	}
	// None of the refused values left a trace, not even a partial one.
	expect(JSON.stringify(door.metadata)).toBe(before);
});
