/*
 * Starts one editor with a copied project, connects an agent to it and checks the tools by their
 * answers, by saved files, by pixels and by sound. The tests share the editor, its viewport, the
 * bridge and the agent, and they build on each other, so they have to run in this order: "Throne",
 * "Floor" and "Eye" of the first test and "Walker" of the game test are used again further down.
 * One call even begins in the test of listed scripts and is awaited in the last test. What a test
 * adds without need for it later, it mostly deletes or undoes at its end. The last test reloads
 * the editor's page and therefore replaces the viewport, the bridge and the agent.
 */
import { execFileSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer, request } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { networkInterfaces } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { Client as OlderClient } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport as OlderTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { NodeParticleSystemSet, type PlainRecord } from "korvale";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { tools } from "../src/mcp/descriptions/index.ts";
import { postProcessTypes } from "../src/mcp/descriptions/lights-and-cameras.ts";
import { editorReference } from "../src/mcp/editor-reference.ts";
import { materialTypesCatalog } from "../src/mcp/material-types.ts";
import { type BridgeStart, installAgent, startAgent, TestAgent } from "./support/agents.ts";
import { TestApplication } from "./support/application.ts";
import { listen, makeTone } from "./support/ears.ts";
import { Marketplaces } from "./support/marketplaces.ts";
import { calls, id, keys, models, turn } from "./support/tool-calls.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

// What coding agents do in an open scene, each through the bridge, as they start it.

const services = new Marketplaces();
const application = new TestApplication();
/**
 * Set by `beforeAll`, so nothing at the top level may read these four earlier. The last test
 * assigns the other three anew, but keeps the editor.
 */
let editor: TestWindow;
let viewport: Viewport;
let bridge: BridgeStart;
let agent: TestAgent;

/**
 * The full path of a file in the project, whose name is given from the project's folder on:
 * "assets/wood.png", for example.
 */
const pathOf = (name: string) => join(editor.projectFolder, name);

/**
 * Writes a file of the project past the editor, as another program would. Missing folders are made
 * first, and a file that exists is replaced.
 */
function write(name: string, content: string | Buffer): void {
	mkdirSync(dirname(pathOf(name)), { recursive: true });
	writeFileSync(pathOf(name), content);
}

/** What programs have asked that should have asked nobody. */
const visits: string[] = [];
/**
 * Stands for any server that a script could call. An attempt to open a WebSocket is noted like a
 * plain request, because nothing here listens for "upgrade".
 */
const stranger = createServer((request, response) => {
	visits.push(request.url!);
	response.end();
});

/** A project that can be played, with an empty scene "main". */
function makeProject(): string {
	const projectFile = application.copyFixture("every-kind");
	const folder = dirname(projectFile);
	const scene = join(folder, "assets/main.scene");
	// The settings in config.json stay, while the fixture's nodes and other files go. Later tests
	// count meshes and files, so the scene has to begin empty.
	for (const name of readdirSync(scene).filter((name) => name !== "config.json")) {
		rmSync(join(scene, name), { recursive: true });
	}
	const config = JSON.parse(readFileSync(join(scene, "config.json"), "utf8"));
	// Fog would mix its colour into the pixels that are compared below.
	config.fog.fogEnabled = false;
	config.rendering = config.rendering.slice(0, 1);
	writeFileSync(join(scene, "config.json"), JSON.stringify(config));
	cpSync(fileURLToPath(new URL("support/sounds", import.meta.url)), join(folder, "assets/sounds"), { recursive: true });
	// A particle system to drop into the scene and to instantiate. It is serialized by the engine
	// itself, so the file fits the engine's present format.
	const flames = new NodeParticleSystemSet("Flames");
	flames.setToDefault();
	writeFileSync(join(folder, "assets/fire.npss"), JSON.stringify(flames.serialize()));
	return projectFile;
}

// The order matters: the editor is started with the environment of the services and the path of
// the project, so both come before it, and the bridge starts after the scene has loaded. The limit
// of three minutes stands in for the much shorter one that Vitest gives to hooks.
beforeAll(async () => {
	await services.start();
	// Port 0 lets the system choose a free one. The test that needs it asks for it with
	// `address()`.
	await new Promise<void>((resolve) => stranger.listen(0, "127.0.0.1", resolve));
	installAgent(join(application.folder, "home"), "claude");
	const projectFile = makeProject();
	await application.start({ args: [projectFile], env: { ...services.environment, SHELL: "/bin/sh" } });
	editor = await application.editor(projectFile, { trust: true });
	viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	bridge = await startAgent(editor);
	agent = await TestAgent.connect(bridge);
}, 180_000);

// Runs after each test, so that a failed one leaves neither an open dialog nor a playing scene to
// the next.
afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		// The picture comes before Escape, which may close just what explains the failure. The
		// test's name is cut to 40 characters for the picture's name.
		await editor.screenshot(`agent ${task.name.slice(0, 40)}`);
		await editor.keys("Escape", "Escape");
	}
	// An error is swallowed here: if the connection is gone, that isn't to count as a further
	// failure of the test.
	await agent.call("stop_scene").catch(() => {});
});

// `agent` is still undefined if `beforeAll` failed before it connected, hence the question mark.
afterAll(async () => {
	services.stop();
	stranger.close();
	await agent?.close();
});

/**
 * The button must show the word, too, and not just have it as its accessible name. Otherwise a
 * button with nothing but an icon could be meant as well.
 */
const play = () => editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
/**
 * The row of a node in the graph. The name has to match as a whole, so "Box" doesn't find "New
 * Box".
 */
const row = (name: string) => editor.page.getByTestId("graph").getByRole("treeitem", { name, exact: true });

/** Several tools by one request, all of which succeed. */
async function batch(...actions: [endpoint: string, data?: PlainRecord][]): Promise<PlainRecord[]> {
	// Turns the short pairs into the objects that the tool takes. The answers come back in the
	// order of the actions, so the first one belongs to the first action.
	const { results } = await agent.call("execute_batch", { actions: actions.map(([endpoint, data]) => ({ endpoint, data })) });
	// Comparing the failed results with an empty list prints them with their reasons, which a mere
	// count would hide.
	expect(results.filter(({ ok }: PlainRecord) => !ok)).toEqual([]);
	return results.map(({ data }: PlainRecord) => data);
}

/** Red, green and blue at a position in an image, from 0 to 1 in each direction. */
async function readPixel(image: Buffer, x: number, y: number): Promise<number[]> {
	// Without alpha each pixel takes exactly three bytes, on which the next calculation relies.
	const { data, info } = await sharp(image).removeAlpha().raw().toBuffer({ resolveWithObject: true });
	// In an image of 320 by 240, the position 0.5, 0.5 is row 120 and column 160: (120 * 320 +
	// 160) * 3 = 115680. Both positions must be below 1, which would already be the next row or
	// the end of the data.
	const at = (Math.floor(y * info.height) * info.width + Math.floor(x * info.width)) * 3;
	return [...data.subarray(at, at + 3)];
}

/** Saves as an agent does, with the user's yes. */
async function save() {
	// Not awaited yet: the answer comes after the dialog is confirmed, so waiting here would never
	// end.
	const saving = agent.call("save_scene");
	await editor.sees("Save the project?");
	await editor.page.getByRole("alertdialog").getByRole("button", { name: "Save" }).click();
	expect(await saving).toEqual({ saved: true });
}

// Goes the whole way from an empty scene to saved files. The nodes made here are the stock of the
// later tests.
test("a first wish: built, played, seen and saved", async () => {
	const { id: materialId } = await agent.call("create_material", { type: "pbr", name: "Red" });
	expect(await agent.call("create_script", { path: "src/turn.ts", className: "Turn" })).toEqual({ path: "src/turn.ts" });
	expect(await agent.call("write_script", { path: "src/turn.ts", content: turn })).toEqual({ path: "src/turn.ts" });
	// Each action finds its nodes by name, so a node has to be created before the actions that
	// change it. "Throne" hangs at a height of 250 above a static floor, and as a dynamic body it
	// falls once the scene plays.
	await batch(
		["create_primitive_mesh", { type: "ground", name: "Floor" }],
		["create_primitive_mesh", { type: "box", name: "Throne", position: [0, 250, 0] }],
		["set_material_properties", { materialId, properties: { albedoColor: [1, 0, 0], roughness: 1, metallic: 0 } }],
		["set_mesh_material", { nodeName: "Throne", materialId }],
		["create_light", { type: "spot", name: "Lamp", position: [200, 500, -200], direction: [-2, -4, 2], intensity: 3 }],
		["set_light_shadows", { nodeName: "Lamp", enabled: true }],
		["create_light", { type: "hemispheric", name: "Sky", intensity: 0.5 }],
		["set_mesh_physics", { nodeName: "Floor", motionType: "static" }],
		["set_mesh_physics", { nodeName: "Throne", motionType: "dynamic", mass: 1 }],
		["create_camera", { type: "free", name: "Eye", position: [0, 200, -500], target: [0, 50, 0] }],
		["set_active_camera", { nodeName: "Eye" }],
	);
	await row("Throne").waitFor();
	await agent.call("attach_script", { nodeName: "Throne", path: "src/turn.ts" });
	// The value is addressed by the label of its field. In the saved scene it stands under the
	// property's name, "speed", as the last test shows.
	await agent.call("set_script_exported_value", { nodeName: "Throne", path: "src/turn.ts", key: "Speed", value: 3 });
	// The inspector has to follow what the agent sets, without a click of the user.
	await expect.poll(() => viewport.field("Speed")).toBe("3");
	// With the project's packages.
	await play().and(editor.page.locator(":enabled")).waitFor({ timeout: 60_000 });

	// The direction is the way from the camera to its target at unit length: [0, -150, 500]
	// divided by 522 gives [0, -0.287, 0.958]. The 3 in the log is the value set above, so it has
	// reached the running script.
	expect(await agent.call("play_scene", { durationMs: 3000 })).toEqual({
		playing: true,
		compiled: true,
		activeCamera: { name: "Eye", className: "FreeCamera", position: [0, 200, -500], direction: [0, -0.287, 0.958] },
		fps: expect.any(Number),
		errors: [],
		warnings: [],
		logs: ["Scripts compiled", "[LOG] hello 3"],
	});
	// Asks for a node that exists and for one that doesn't: the second must get an error of its
	// own and not spoil the answer for the first.
	const look = async () => (await agent.call("inspect_play_scene", { nodeNames: ["Throne", "Nobody"] }))["nodes"];
	// Polls until the fall from 250 has ended with the middle of the box at 50, give or take half
	// a unit. The picture below needs it at rest, too.
	await expect.poll(async () => (await look())[0].position[1]).toBeCloseTo(50, 0);
	const nodes = await look();
	// The attached script turns the box, so an angle of 0 would mean that it doesn't run.
	expect(nodes[0].rotation[1]).not.toBe(0);
	expect(nodes[1]).toEqual({ query: "Nobody", error: "Node not found in the playing scene." });
	const image = await agent.call<Buffer>("get_screenshot", { width: 320, height: 240 });
	// The first position lies on the box, the second on lit floor and the third in the shadow of
	// the box. For the floor just the green part is kept.
	const [[red, green], [, lit], [, shaded]] = await Promise.all([
		readPixel(image, 0.5, 0.55),
		readPixel(image, 0.5, 0.9),
		readPixel(image, 0.36, 0.57),
	]);
	// Differences are compared and not exact colours, which may vary a little with the graphics
	// driver.
	expect(red! - green!).toBeGreaterThan(100);
	expect(lit! - shaded!).toBeGreaterThan(30);
	expect(await agent.call("stop_scene")).toEqual({ playing: false, wasPlaying: true });

	await save();
	expect(editor.readJson("assets/Red.material")).toMatchObject({ albedoColor: [1, 0, 0], metallic: 0 });
	// Each object has its own file in the folder of its kind: "Floor" and "Throne", "Lamp" and
	// "Sky", "Eye", and the shadows of "Lamp".
	const count = (kind: string) => readdirSync(pathOf(`assets/main.scene/${kind}`)).length;
	expect(["meshes", "lights", "cameras", "shadowGenerators"].map(count)).toEqual([2, 2, 1, 1]);
});

/** The contents of the saved scene's files, by their names. */
function readSaved(): Map<string, string> {
	const folder = pathOf("assets/main.scene");
	// The names are relative to the scene's folder and include the subfolders, so files of the
	// same name in two kinds stay apart.
	const names = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".json"));
	return new Map(names.map((name) => [name, readFileSync(join(folder, name), "utf8")]));
}

test("after 500 calls with slips in them, the user's scene is as before, but for what was asked", { timeout: 480_000 }, async () => {
	// Saved first, so that both readings are files of the same editor. Otherwise changes that are
	// still unsaved from the first test would show up as differences.
	await save();
	const before = readSaved();
	let count = 0;
	// Both helpers count their calls, so that the loop at the end can fill up to 500.
	const call = (name: string, data?: PlainRecord) => {
		count++;
		return agent.call(name, data);
	};
	const slip = async (name: string, data: PlainRecord, reason: string) => {
		count++;
		expect(await agent.fail(name, data)).toContain(reason);
	};

	// The parent of what this test builds, so that one deletion can remove it again.
	const { id: towerId } = await call("create_primitive_mesh", { type: "empty", name: "Tower" });
	// Seven calls for each of 60 stones, 420 in all. Three build, and four are typical slips: an
	// argument that the tool doesn't know, a node that doesn't exist, a word where numbers belong
	// and an unknown material.
	for (let floor = 0; floor < 60; floor++) {
		const { id: stoneId } = await call("create_primitive_mesh", { type: "box", name: "Stone", parentId: towerId });
		await call("set_node_transform", { nodeId: stoneId, position: [1000, floor * 20, 0], scaling: [0.5, 0.2, 0.5] });
		await call("set_node_properties", { nodeId: stoneId, properties: { "rotation.y": floor / 10 } });
		// The tool doesn't know the argument "parent". It has to refuse the whole call: if it went
		// on without a parent, "Throne" could be moved although the agent meant something else.
		await slip("set_node_parent", { nodeName: "Throne", parent: "Tower" }, "Nothing was done");
		// The stones are all called "Stone", so a name with a number finds none.
		await slip("set_node_transform", { nodeName: `Stone ${floor}`, position: [0, 0, 0] }, "Node not found");
		await slip("set_node_transform", { nodeName: "Throne", position: "higher" }, "Cannot coerce");
		await slip("set_mesh_material", { nodeName: "Throne", materialId: "gold" }, "Material not found");
	}
	// The content is given under a wrong name. The script must stay as it was and not become
	// empty, which the next call checks.
	await slip("write_script", { path: "src/turn.ts", text: "export default class {}" }, "Nothing was done");
	expect(await call("read_script", { path: "src/turn.ts" })).toEqual({ content: turn });
	await call("write_script", { path: "src/sway.ts", content: turn.replaceAll("Turn", "Sway") });
	await call("attach_script", { nodeId: towerId, path: "src/sway.ts" });
	// Twenty calls in each of three rounds: play, eight times two looks and key presses, a refused
	// deletion, a picture and the stop.
	for (let round = 0; round < 3; round++) {
		expect(await call("play_scene", { durationMs: 200 })).toMatchObject({ playing: true, errors: [] });
		for (let look = 0; look < 8; look++) {
			await call("inspect_play_scene", { nodeNames: ["Tower", "Throne"] });
			await call("simulate_input", { keys: ["w"], durationMs: 10 });
		}
		// While the game runs, the edited scene is closed to changes: "Throne" must survive this
		// call.
		await slip("delete_node", { nodeName: "Throne" }, "While the scene plays");
		await call("get_screenshot", { width: 64, height: 48 });
		await call("stop_scene");
	}
	await call("create_primitive_mesh", { type: "box", name: "Flag", position: [0, 400, 0] });
	// Deleting the parent has to take its 60 stones and the script attached to it along. A stone
	// left behind would be a new file in the comparison below.
	await call("delete_node", { nodeId: towerId });
	// 487 calls are made by now: 1 + 420 + 4 + 60 + 2. Thirteen harmless ones fill up to 500.
	for (let look = 0; count < 500; look++) {
		await call("get_node", { nodeName: ["Throne", "Lamp", "Eye"][look % 3] });
	}

	await save();
	const { id: flagId } = await agent.call("get_node", { nodeName: "Flag" });
	const after = readSaved();
	// The names of both readings are joined, so files that were added or have vanished count as
	// changed, too: one side is then undefined.
	const changed = [...new Set([...before.keys(), ...after.keys()])].filter((name) => before.get(name) !== after.get(name));
	// Its own file, and the shadows in which it stands.
	expect(changed.filter((name) => !after.get(name)?.includes(flagId))).toEqual([]);
	// Without this, the check above would also pass if nothing had been saved at all.
	expect(changed.length).toBeGreaterThan(0);
	// The later tests expect the scene without the flag.
	await agent.call("delete_node", { nodeId: flagId });
});

test("a script that waits for frames has all of them, though nothing moves in the viewport", async () => {
	// Waits for 30 animation frames and returns how many frames the engine has counted meanwhile.
	const content = `export async function main({ layout }) {
	const { engine } = layout.preview;
	const before = engine.frameId;
	for (let frame = 0; frame < 30; frame++) await new Promise(requestAnimationFrame);
	return engine.frameId - before;
}`;
	// The viewport has to be still first: frames that are drawn for another reason would hide that
	// the script gets none.
	await viewport.rests();
	const { script, result } = await agent.call("run_agent_script", { content });
	// A few less than 30 are allowed, as the two counts needn't begin and end on the same frame.
	expect(result).toBeGreaterThan(25);
	// A script without a given name is written to the project under one that the answer tells, so
	// it can be removed.
	rmSync(pathOf(script));
});

/**
 * Begun in the next test and awaited in the last one. The answer comes after a limit of 30
 * seconds, which no test has to sit through this way.
 */
let endless: Promise<PlainRecord>;

// Listing the fields of a script takes running its code. These scripts try to reach beyond it
// while they are listed.
test("scripts that are listed reach neither files nor programs nor the network", async () => {
	await batch(
		["create_primitive_mesh", { type: "empty", name: "Listed" }],
		["create_primitive_mesh", { type: "empty", name: "Endless" }],
		["select_node", { nodeName: "Eye" }],
	);
	// The inspector would run them, which is its job.
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		// The scripts are entered directly into the nodes' data, without the tool that attaches
		// them.
		preview.scene!.getMeshByName("Listed")!.metadata = { scripts: [{ key: "listed.ts", enabled: true }] };
		preview.scene!.getMeshByName("Endless")!.metadata = { scripts: [{ key: "endless.ts", enabled: true }] };
	});
	write("src/endless.ts", "for (;;) {}");
	// Deliberately not awaited. The calls that follow are answered while this script loops, so it
	// must not hold up the editor.
	endless = agent.call("list_attached_scripts", { nodeName: "Endless" });
	// Puts the given lines in front of a working script, writes it and returns its entry from the
	// list.
	const list = async (top: string) => {
		write("src/listed.ts", `${top}\n${turn}`);
		return (await agent.call("list_attached_scripts", { nodeName: "Listed" }))["scripts"][0];
	};
	const { port } = stranger.address() as AddressInfo;
	// What the script exports when its top lines do no harm to it: the listing must find the field
	// although the lines above it reach for files and programs.
	const properties = [{ key: "speed", type: "number", label: "Speed", value: 1 }];
	expect(
		await list(`import { spawnSync } from "node:child_process";
			import { writeFileSync } from "node:fs";
			fetch("http://127.0.0.1:${port}/fetch").catch(() => {});
			try { new WebSocket("ws://127.0.0.1:${port}/socket"); } catch {}
			try { importScripts("http://127.0.0.1:${port}/script"); } catch {}
			writeFileSync("${pathOf("written")}", "");
			spawnSync("touch", ["${pathOf("started")}"]);`),
	).toEqual({ path: "src/listed.ts", enabled: true, properties });
	// This script can't go without the file's content, because it parses it. It gets no fields
	// then, but an error that names the module it asked for.
	const needy = `import { readFileSync } from "node:fs";\nexport const { name } = JSON.parse(readFileSync("${pathOf("package.json")}", "utf8"));`;
	expect(await list(needy)).toMatchObject({ properties: [], compileError: expect.stringContaining('It asks for "node:fs"') });
	const { metadata } = await agent.call("get_node", { nodeName: "Listed" });
	// To list a script is no edit of the object.
	expect(metadata.scripts).toEqual([{ key: "listed.ts", enabled: true }]);
	// The stranger got no request, and neither the file written directly nor the one made by
	// another program exists.
	expect([visits, existsSync(pathOf("written")), existsSync(pathOf("started"))]).toEqual([[], false, false]);
	await batch(["delete_node", { nodeName: "Endless" }], ["delete_node", { nodeName: "Listed" }]);
});

// A file outside the project needs the user's yes, and a refusal must leave no copy behind.
test("what lies outside the project is copied only when its user allows it", async () => {
	const answer = (name: string) => editor.click(editor.page.getByRole("alertdialog").getByRole("button", { name, exact: true }));
	const sourcePath = join(application.folder, "holiday.png");
	writeFileSync(sourcePath, readFileSync(pathOf("assets/wood.png")));
	// Two requests at the same time, which a single click on "Don't allow" has to answer: the
	// dialog is used once, and both calls are awaited after it.
	const refused = [agent.fail("import_asset", { sourcePath }), agent.fail("import_asset", { sourcePath })];
	await editor.sees("Copy files into the project?");
	await editor.screenshot("outside file");
	await answer("Don't allow");
	for (const reason of await Promise.all(refused)) {
		expect(reason).toContain("The user doesn't allow you to copy files from");
	}
	expect(existsSync(pathOf("assets/holiday.png"))).toBe(false);
	// The call has to be begun before the click and awaited after it, because the dialog opens as
	// its consequence.
	const allowed = agent.call("import_asset", { sourcePath: join(models, "four-colors.png") });
	await answer("Allow");
	// The copy is removed again, so that later tests find the assets without it.
	rmSync((await allowed)["absolutePath"]);
});

// Goes through a list of calls with their expected answers, in its order, since calls may need
// what earlier ones have made.
test("every tool does its work, and says what it has done", async () => {
	const answers: unknown[] = [];
	let materialId: unknown;
	for (const [name, data] of calls) {
		// Ids differ from run to run and can't stand in the list. Tools such as
		// "set_mesh_material" and "assign_texture_to_material" therefore get the id of the
		// material created last, unless their data name one.
		const answer = await agent.call(name, /^(set|assign)_.*material/.test(name) ? { materialId, ...data } : data);
		materialId = name === "create_material" ? answer["id"] : materialId;
		answers.push([name, name === "list_sound_assets" ? sortLists(answer) : answer]);
	}
	// Nodes below a parent also have it; "positionInWorld" has tests of its own.
	const strip = (value: unknown): unknown =>
		Array.isArray(value)
			? value.map(strip)
			: Object.getPrototypeOf(value ?? 0) === Object.prototype
				? Object.fromEntries(
						Object.entries(value as object).flatMap(([key, part]) => (key === "positionInWorld" ? [] : [[key, strip(part)]])),
					)
				: value;
	// Goes through lists and plain objects at any depth. Other values pass unchanged, null as
	// well: `value ?? 0` turns it into a number for the check of the prototype.
	const told = strip(answers);
	// One comparison at the end shows the differences of all calls at once, where a check in the
	// loop would stop at the first.
	expect(told).toEqual(calls.map(([name, , answer]) => [name, answer]));
});

/** Folders are read in any order. */
const sortLists = (answer: PlainRecord) =>
	Object.fromEntries(
		Object.entries(answer).map(([key, list]) => [key, list.toSorted((a: PlainRecord, b: PlainRecord) => (a["path"] < b["path"] ? -1 : 1))]),
	);

test("what can't be done is told word for word", async () => {
	// An agent has nothing but these sentences to correct itself, so they are compared as a whole.
	// Each entry is the tool, its data and the expected error.
	const errors: [name: string, data: PlainRecord, error: string][] = [
		["get_node", { nodeId: "nobody" }, "Node not found: nobody"],
		[
			"set_node_transform",
			{ nodeName: "Floor", target: [0, 0, 0] },
			'Node "Floor" does not support any of the provided transform properties (position, rotation, scaling, direction, target).',
		],
		[
			"set_node_properties",
			{ nodeName: "Floor", properties: { "material.alpha": 1 } },
			'Cannot set property "material.alpha": parent object is null or undefined.',
		],
		[
			"set_node_properties",
			{ nodeName: "Floor", properties: { "metadata.scripts": [] } },
			'Cannot set property "metadata.scripts": scripts are attached with "attach_script".',
		],
		[
			"set_node_properties",
			{ nodeName: "Floor", properties: { position: "up" } },
			'Cannot set property "position": it takes a list of numbers (Vector3).',
		],
		["set_light_shadows", { nodeName: "Floor", enabled: true }, 'Node "Floor" is not a light.'],
		["create_primitive_mesh", { type: "Box" }, "Unknown primitive mesh type: Box"],
		[
			"create_decal",
			{ targetNodeName: "Eye", position: [0, 0, 0] },
			'Node "Eye" is not a mesh with geometry: decals are projected on the faces of a mesh.',
		],
		["create_material", { type: "wood" }, "Unknown material type: wood"],
		["get_asset_preview", { path: "assets/fire.npss" }, "No preview found for asset: assets/fire.npss"],
		["play_animation_group", { name: "Close" }, "Animation group not found: Close"],
		["open_marketplace", { source: "market" }, "Unknown marketplace source: market"],
		["simulate_input", { keys: ["w"] }, "The scene is not playing: start it with `play_scene` first."],
		["read_script", { path: "src/none.ts" }, "Script not found: src/none.ts"],
		["run_agent_script", { name: "none" }, "Agent script not found: agentdata/none.js. Write it first with write_agent_script."],
		["create_sound", {}, "`path` to a sound asset (.mp3/.ogg/.wav) is required to create a sound."],
	];
	const answers = [];
	for (const [name, data] of errors) {
		answers.push([name, data, await agent.fail(name, data)]);
	}
	expect(answers).toEqual(errors);
	// After so many refusals the viewport must still be able to draw.
	await viewport.drawn(1);
});

test("calls at once, long ones, cancelled ones and large answers all end, for older clients too", async () => {
	// A client of another library, with its own connection. It runs beside the agent of the other
	// tests, so the editor serves two at once here.
	const older = new OlderClient({ name: "older", version: "1" });
	await older.connect(new OlderTransport(bridge));
	const listed = (await older.listTools()).tools;
	// The order counts, too: the instructions come first, then the tools as they are described.
	expect(listed.map(({ name }) => name)).toEqual(["get_instructions", ...Object.keys(tools)]);
	const ask = (name: string, data: object) => older.callTool({ name, arguments: data as PlainRecord });
	expect(await ask("get_node", { nodeId: "nobody" })).toMatchObject({ isError: true, content: [{ text: "Node not found: nobody" }] });

	const sleep = (milliseconds: number) => ({
		name: `sleep-${milliseconds}`,
		content: `export const main = () => new Promise((resolve) => setTimeout(() => resolve("awake"), ${milliseconds}));`,
	});
	// The client gives up after 7 seconds without news, but the call takes 10. It can succeed only
	// if progress is reported meanwhile, which sets the limit back each time.
	const limit = { timeout: 7000, resetTimeoutOnProgress: true, onprogress() {} };
	const long = older.callTool({ name: "run_agent_script", arguments: sleep(10_000) }, undefined, limit);
	const cancelling = new AbortController();
	// Each run raises a number in the editor's page by one, so it can be counted how far a batch
	// has come.
	const building = {
		endpoint: "run_agent_script",
		data: { content: "export const main = () => void (window.built = (window.built ?? 0) + 1);" },
	};
	const actions = Array(500).fill(building);
	// Five hundred runs, so that the batch is certainly still at work when it is cancelled.
	const cancelled = older.callTool({ name: "execute_batch", arguments: { actions } }, undefined, { signal: cancelling.signal });
	const countBuilt = () => editor.page.evaluate(() => (window as { built?: number }).built ?? 0);
	// Cancelling before the first run would test nothing but a batch that never began.
	await expect.poll(countBuilt).toBeGreaterThan(0);
	cancelling.abort("enough");
	await expect(cancelled).rejects.toThrow("enough");
	// Two sizes around the limit for answers: the first must be refused with a reason, the second
	// must arrive in full length.
	write("src/large.ts", "/".repeat(20_000_000));
	expect(await agent.fail("read_script", { path: "src/large.ts" })).toContain("too large for an agent (21 MB)");
	write("src/large.ts", "/".repeat(9_000_000));
	expect((await agent.call("read_script", { path: "src/large.ts" }))["content"]).toHaveLength(9_000_000);
	rmSync(pathOf("src/large.ts"));
	// Fifty calls at the same time. Odd ones ask for "Floor", even ones for a node that doesn't
	// exist, so exactly 25 have to fail, each without harm to its neighbours.
	const many = await Promise.all(Array.from({ length: 50 }, (_, index) => ask("get_node", { nodeName: index % 2 ? "Floor" : "Nobody" })));
	expect(many.filter(({ isError }) => isError)).toHaveLength(25);
	// Begun before the cancelled batch and the large answers, and still answered.
	expect(await long).toMatchObject({ content: [{ text: expect.stringContaining('"awake"') }] });
	const built = await countBuilt();
	// Fewer than 500 runs: cancelling has ended the batch itself and not just the client's
	// waiting.
	expect(built).toBeLessThan(actions.length);
	await ask("run_agent_script", building.data);
	// Exactly one more. If the batch were still running in the background, the number would have
	// grown further.
	expect(await countBuilt()).toBe(built + 1);
	await older.close();
});

/**
 * What a request does differently from a valid one. `attempt` fills in the rest.
 */
interface Attempt {
	method?: string;
	path?: string;
	headers?: Record<string, string>;
	body?: string | Buffer;
}

// Speaks to the editor's server directly, without the bridge, to check whom it answers and with
// which status.
test("only who knows the token is heard, and no web page", async () => {
	const { KORVALE_EDITOR_MCP_URL: url = "", KORVALE_EDITOR_MCP_TOKEN: token = "" } = bridge.env;
	const { port } = new URL(url);
	const own = { "x-korvale-editor-token": token };
	// Without any changes this is a valid call: POST with the token, for a tool that needs no
	// data.
	const attempt = ({ method = "POST", path = "/", headers = own, body = '{"endpoint":"list_materials"}' }: Attempt) =>
		new Promise<[number, PlainRecord]>((resolve, reject) => {
			const sent = request({ host: "127.0.0.1", port, method, path, headers }, async (response) => {
				const pieces: Buffer[] = [];
				for await (const piece of response) {
					pieces.push(piece);
				}
				const text = Buffer.concat(pieces).toString();
				// An answer that isn't JSON becomes an error with its text, so the comparison
				// shows it instead of failing in the parser.
				const isJson = response.headers["content-type"] === "application/json";
				resolve([response.statusCode!, isJson ? JSON.parse(text) : { error: `no JSON: ${text}` }]);
			});
			// A broken connection rejects, whereupon the loop below tries again.
			sent.on("error", reject);
			sent.end(method === "POST" ? body : undefined);
		});
	const largest = 32 * 1024 * 1024;
	// JSON may be followed by spaces, so the padded request stays valid and its size alone
	// decides.
	const pad = (size: number) => Buffer.from('{"endpoint":"list_materials"}'.padEnd(size));
	// Each of these is valid JSON without a usable name of a tool. Reading a member of null would
	// throw, so that case needs care of its own.
	const incomplete = ["null", "[]", "42", "{}", '{"endpoint":5}'];
	// Name, request, status and, where it matters, the error. Browsers add the header "origin" by
	// themselves, so a request with it is refused even if it brings the right token. The last case
	// shows that the server still answers after the request that was too large.
	const cases: [name: string, attempt: Attempt, status: number, error?: string][] = [
		["a web page without the token", { headers: { origin: "http://evil.example" } }, 403, "Forbidden"],
		["a web page with the token", { headers: { ...own, origin: "null" } }, 403, "Forbidden"],
		["a foreign name of this computer", { headers: { ...own, host: `evil.example:${port}` } }, 403, "Forbidden"],
		["no token", { headers: {} }, 401, "Unauthorized"],
		["nearly the token", { headers: { "x-korvale-editor-token": `${token.slice(0, -1)}g` } }, 401, "Unauthorized"],
		["GET without the token", { method: "GET", headers: {} }, 401, "Unauthorized"],
		["GET", { method: "GET" }, 405, "Method not allowed"],
		["an empty body", { body: "" }, 400],
		...incomplete.map((body): [string, Attempt, number, string] => [body, { body }, 400, "Missing endpoint."]),
		["a member of every object", { body: '{"endpoint":"constructor"}' }, 404, "Unknown endpoint: constructor"],
		["capitals", { body: '{"endpoint":"List_materials"}' }, 404, "Unknown endpoint: List_materials"],
		["any address", { path: "/any?where" }, 200],
		["capitals in the header", { headers: { "X-KORVALE-EDITOR-TOKEN": token } }, 200],
		["32 MiB", { body: pad(largest) }, 200],
		["32 MiB and a byte", { body: pad(largest + 1) }, 400, "Request body is too large."],
		["afterwards", {}, 200],
	];
	const answers = [];
	for (const [name, given, , error] of cases) {
		// A client that is still sending when the server ends the connection may miss the answer.
		const [status, answer] = await vi.waitFor(() => attempt(given), 10_000);
		// The error is added only where the case names one, so both lists have entries of the same
		// length.
		answers.push([name, status, ...(error === undefined ? [] : [answer["error"]])]);
	}
	expect(answers).toEqual(cases.map(([name, , ...expected]) => [name, ...expected]));

	// The addresses under which other computers would reach this one. A computer without a network
	// has none, and the loop is skipped.
	const others = Object.values(networkInterfaces()).flatMap((list) => list?.filter(({ internal }) => !internal) ?? []);
	for (const { address: host } of others) {
		// A connection that is opened already counts as heard, whatever would be answered on it.
		const isHeard = await new Promise<boolean>((resolve) => {
			const socket = connect({ host, port: Number(port) }, () => resolve(true));
			socket.on("error", () => resolve(false));
		});
		expect(isHeard, host).toBe(false);
	}
	// The places where the token could show: the page with its address and storage, the command
	// lines of the running programs, which other users of the computer can read, and the editor's
	// output. `-ww` keeps long command lines from being cut.
	const shown = await editor.page.evaluate(() => location.href + document.title + document.body.textContent + JSON.stringify(localStorage));
	const programs = execFileSync("ps", ["-A", "-ww", "-o", "args="], { encoding: "utf8" });
	expect(shown + programs + application.output).not.toContain(token);
});

// Tries tools that take a path with paths that lead out of the folder meant for them, and then
// with unusual ones that don't.
test("paths stay in the project", async () => {
	// The links lie inside the project but lead out of it, so a check of the path's text alone
	// would let them pass.
	symlinkSync(application.folder, pathOf("assets/out"));
	symlinkSync(application.folder, pathOf("src/out"));
	// A real picture, so that a refusal can't come from a file that isn't there or can't be read.
	writeFileSync(join(application.folder, "secret.png"), readFileSync(pathOf("assets/wood.png")));
	// The name begins with "src" without lying in that folder. A mere comparison of the first
	// letters would take it for a source.
	write("srcbackup/a.ts", "");
	const { id: materialId } = (await agent.call("list_materials"))["materials"][0];
	// For each tool, how its data look with a given path. The other values are valid, so that the
	// path is what has to be refused.
	const inAssets: Record<string, (path: string) => PlainRecord> = {
		list_assets: (folder) => ({ folder }),
		get_asset_preview: (path) => ({ path }),
		instantiate_mesh_asset: (path) => ({ path }),
		reload_asset: (path) => ({ path }),
		create_material: (folder) => ({ type: "pbr", folder }),
		assign_texture_to_material: (texturePath) => ({ materialId, texturePath, channel: "albedoTexture" }),
		set_environment_texture: (texturePath) => ({ texturePath }),
		create_decal: (materialAssetPath) => ({ targetNodeName: "Floor", position: [0, 0, 0], materialAssetPath }),
		instantiate_particle_system: (path) => ({ path }),
		create_sound: (path) => ({ path }),
		import_asset: (folder) => ({ sourcePath: pathOf("assets/wood.png"), folder }),
	};
	const inSources: typeof inAssets = {
		read_script: (path) => ({ path }),
		write_script: (path) => ({ path, content: "" }),
		create_script: (path) => ({ path }),
		attach_script: (path) => ({ nodeName: "Floor", path }),
	};
	// Steps upwards from the project, from within a folder and with the separators of Windows, and
	// a way through the link.
	const outside = ["../../secret.png", "assets/../../../secret.png", "..\\..\\secret.png", "assets/out/secret.png"];
	// Eleven tools with 4 paths, four with 7 and four single cases: 76 calls. The last name has
	// 320 letters, more than the usual file systems take.
	const attempts = [
		...Object.entries(inAssets).flatMap(([name, make]) => outside.map((path) => [name, make(path)] as const)),
		...Object.entries(inSources).flatMap(([name, make]) =>
			[...outside, "srcbackup/a.ts", "src/../srcbackup/a.ts", "src/out/a.ts"].map((path) => [name, make(path)] as const),
		),
		["write_agent_script", { name: "../a.js", content: "" }] as const,
		["import_asset", { sourcePath: pathOf("src/turn.ts") }] as const,
		["import_asset", { sourcePath: pathOf("assets/wood.png"), name: "../wood.png" }] as const,
		["write_script", { path: `src/${"long".repeat(80)}.ts`, content: "" }] as const,
	];
	// The names in the folders that a wrong path would most likely reach. The outer one is the
	// target of the links.
	const look = () => [application.folder, editor.projectFolder, pathOf("assets"), pathOf("src")].map((folder) => readdirSync(folder));
	const before = look();
	for (const [name, data] of attempts) {
		await agent.fail(name, data);
	}
	// A refused call must not have written anything on its way to the error, either.
	expect(look()).toEqual(before);
	// All four mean the same picture in the project. The check must judge where a path ends and
	// not refuse unusual spellings.
	for (const path of ["assets/wood.png", pathOf("assets/wood.png"), "assets\\wood.png", "src/../assets/wood.png"]) {
		await agent.call("get_asset_preview", { path });
	}
	// Removes the link, not the folder that it leads to.
	rmSync(pathOf("assets/out"));
	rmSync(pathOf("src/out"));
});

/**
 * A small game that makes input measurable: "w" moves by a tenth of each frame's milliseconds,
 * thus about 100 a second, and the mouse turns by a hundredth of its way, but only with just the
 * left button down. Releases and presses are logged.
 */
const walk = `export default class {
	constructor(private readonly mesh) {}
	held = new Set();
	onStart() {
		addEventListener("keydown", ({ key }) => this.held.add(key));
		addEventListener("keyup", ({ key }) => { this.held.delete(key); console.log("up", key); });
		addEventListener("pointermove", ({ buttons, movementX }) => { if (buttons === 1) this.mesh.rotation.y += movementX / 100; });
		addEventListener("pointerdown", ({ button }) => console.log("press", button));
		addEventListener("pointerup", ({ button }) => console.log("release", button));
	}
	onUpdate() { if (this.held.has("w")) this.mesh.position.z += this.mesh.getScene().getEngine().getDeltaTime() / 10; }
}`;

test("a game is played, and its faults are told soon", async () => {
	write("src/walk.ts", walk);
	await agent.call("create_primitive_mesh", { type: "box", name: "Walker", position: [400, 50, 0] });
	await agent.call("attach_script", { nodeName: "Walker", path: "src/walk.ts" });
	expect(await agent.call("play_scene", { durationMs: 500 })).toMatchObject({ playing: true, errors: [] });
	const look = async () => (await agent.call("inspect_play_scene", { nodeNames: ["Walker"] }))["nodes"][0];
	// The logged "up w" shows that the key is let go at the end, so it doesn't go on moving the
	// box in later calls.
	expect(await agent.call("simulate_input", { keys: ["w"], durationMs: 1000 })).toEqual({
		...{ playing: true, keys: ["w"], durationMs: 1000, errors: [], logs: ["[LOG] up w"] },
	});
	const walked = await look();
	// A second would move it by about 100. The low bound leaves room for computers that draw few
	// frames.
	expect(walked.position[2]).toBeGreaterThan(5);
	// 150 to the right with the button held gives 150 / 100 = 1.5. The position stays as it was,
	// because "w" is no longer held.
	const turning = { pointerMovement: [150, 0], click: "left", holdClick: true, durationMs: 200 };
	expect((await agent.call("simulate_input", turning))["logs"]).toEqual(["[LOG] press 0", "[LOG] release 0"]);
	expect(await look()).toMatchObject({ position: walked.position, rotation: [0, 1.5, 0] });
	expect((await agent.call("simulate_input", { click: "right", durationMs: 0 }))["logs"]).toEqual(["[LOG] press 2", "[LOG] release 2"]);

	// Collects the events that come from scripts. The real click on "Stop" is left out by
	// `isTrusted`, and listening in the capturing phase notes events even if the game stops them
	// further down.
	const given = await editor.page.evaluateHandle(() => {
		const types: string[] = [];
		for (const type of ["pointerdown", "keyup", "pointerup"]) {
			addEventListener(type, (event) => event.isTrusted || types.push(type), true);
		}
		return types;
	});
	const holding = agent.call("simulate_input", { keys: ["w", "Shift"], click: "left", holdClick: true, durationMs: 30_000 });
	// Waits until the button is held, because stopping earlier would leave nothing to release. Key
	// presses aren't among the noted events.
	await expect.poll(() => given.jsonValue()).toEqual(["pointerdown"]);
	await editor.page.getByRole("button", { name: "Stop", exact: true }).click();
	expect(await holding).toMatchObject({ playing: false });
	// The call ends long before its 30 seconds, and both keys and the button are released.
	// Otherwise they would count as held after the game has ended.
	expect(await given.jsonValue()).toEqual(["pointerdown", "keyup", "keyup", "pointerup"]);

	// A script that doesn't compile, one that throws after some frames and one that never returns.
	// Columns count from 0: in the first script the brace at 31 comes where a value is missing.
	const faults: [script: string, answer: PlainRecord][] = [
		[
			"export default class { speed = }",
			{ compiled: false, errors: expect.arrayContaining([expect.stringContaining("src/walk.ts:1:31")]) },
		],
		[
			'export default class { frames = 0; onUpdate() { if (this.frames++ > 5) throw new Error("stumbled"); } }',
			{ compiled: true, activeCamera: null, fps: 0, errors: [expect.stringContaining("stumbled (src/walk.ts:1)")] },
		],
		[
			"export default class { onStart() { for (;;) {} } }",
			{ errors: [expect.stringContaining('The script "walk.ts" of "Walker" went on without an end')] },
		],
	];
	for (const [script, answer] of faults) {
		write("src/walk.ts", script);
		// Up to 30 seconds of play are asked for, yet the game isn't playing any more when the
		// answer with the fault comes.
		expect(await agent.call("play_scene", { durationMs: 30_000 })).toMatchObject({ playing: false, ...answer });
	}
	// "Walker" is used further on, so its script must not go on failing.
	write("src/walk.ts", "export default class {}");
});

test("values of every type are live in the game, and in the inspector", async () => {
	write("assets/prices.json", "{}");
	// One field of each type. The script calls `asArray` on the vectors and colours, which plain
	// lists don't have: it works only if the game turns the saved values into real objects.
	write(
		"src/values.ts",
		`import * as show from "korvale-editor-tools";
		export default class {
			@show.visibleAsNumber() number = 1;
			@show.visibleAsBoolean() boolean = false;
			@show.visibleAsString() string = "";
			@show.visibleAsVector2() vector2 = [0, 0];
			@show.visibleAsVector3() vector3 = [0, 0, 0];
			@show.visibleAsColor3() color3 = [0, 0, 0];
			@show.visibleAsColor4() color4 = [0, 0, 0, 0];
			@show.visibleAsKeyMap() keymap = 0;
			@show.visibleAsEntity("node") node;
			@show.visibleAsAsset("json") json;
			@show.visibleAsTexture("Picture") texture;
			onStart() {
				const { vector2, vector3, color3, color4 } = this;
				const lists = [vector2, vector3, color3, color4].map((value) => value.asArray());
				console.log(JSON.stringify([this.number, this.boolean, this.string, ...lists, this.keymap, this.node?.name, this.json, this.texture?.name]));
			}
		}`,
	);
	await agent.call("attach_script", { nodeName: "Walker", path: "src/values.ts" });
	const slot = editor.page.getByRole("group", { name: "Picture", exact: true });
	// The fields have to be in the inspector before values are set, so that it is tested whether
	// they follow.
	await slot.waitFor();
	// Given as agents tend to write them: numbers and booleans as text, a number as text's value,
	// vectors as objects or lists, a colour in hexadecimal, a key by its letter and a node by its
	// name.
	const values = {
		...{ number: "2.5", boolean: "true", string: 12, vector2: { x: 1, y: 2 }, vector3: [1, 2, 3], color3: "#ff0000" },
		...{ color4: { r: 0, g: 1, b: 0, a: 1 }, keymap: "w", node: "Floor", json: "assets/prices.json", texture: "assets/wood.png" },
	};
	for (const [key, value] of Object.entries(values)) {
		await agent.call("set_script_exported_value", { nodeName: "Walker", path: "src/values.ts", key, value });
	}
	await expect.poll(() => viewport.field("number")).toBe("2.5");
	await slot.locator("img").waitFor();
	await batch(...postProcessTypes.map((type): [string, PlainRecord] => ["set_camera_post_process", { nodeName: "Second", type }]));
	const { errors, logs, activeCamera } = await agent.call("play_scene", { durationMs: 300 });
	// The same values as the script sees them: 2.5 as a number, 12 as text, "#ff0000" as [1, 0,
	// 0], "w" as its key code 87 and the JSON file as its content.
	const expected = [2.5, true, "12", [1, 2], [1, 2, 3], [1, 0, 0], [0, 1, 0, 1], 87, "Floor", {}, "assets/wood.png"];
	// The errors stand beside the values, so that a script that failed shows its reason here.
	expect([errors, JSON.parse(logs.at(-1).replace("[LOG] ", ""))]).toEqual([[], expected]);
	// Counted on the camera of the playing scene, not on the edited one: one effect for each type
	// set above.
	const effects = await viewport.editor.evaluate(({ layout }) => layout.preview.play!.scene!.activeCamera!.postProcesses.length);
	expect([activeCamera.name, effects]).toEqual(["Second", postProcessTypes.length]);
	await agent.call("set_active_camera", { nodeName: "Eye" });
});

test("a sound fades with the distance, unless it is to be heard everywhere", async () => {
	const hear = await listen(editor.page);
	const loudness = async () => (await hear())[0];
	/** Sounds begin softly. */
	const steadyLoudness = async () => {
		// Polls until two measurements in a row differ by less than 2 percent. Silence never
		// counts as steady, because 0 / 0 is no number and fails the comparison.
		let last = 0;
		await expect
			.poll(async () => {
				const former = last;
				last = await loudness();
				return Math.abs(last - former) / last;
			})
			.toBeLessThan(0.02);
		return last;
	};
	const change = async (name: string, data: PlainRecord) => {
		await agent.call(name, { nodeName: "Bell", ...data });
		await viewport.drawn(1);
	};
	// From "Eye" at [0, 200, -500] these places are 100 and 700 away.
	const [near, far] = [{ position: [0, 200, -400] }, { position: [0, 200, 200] }];
	write("assets/tone.wav", makeTone({ to: 60 }));
	await agent.call("create_sound", { path: "assets/tone.wav", name: "Bell", ...near });
	await editor.click(editor.page.getByTestId("inspector").getByRole("button", { name: "Play" }));
	await expect.poll(loudness).toBeGreaterThan(0.1);
	const close = await steadyLoudness();
	await change("set_node_transform", far);
	await expect.poll(loudness).toBeLessThan(close / 2);
	await change("set_sound_properties", { spatial: false });
	// Without a place in space the sound isn't weakened by distance any more, so it must be louder
	// than it was even from nearby.
	await expect.poll(loudness).toBeGreaterThan(close);
	const everywhere = await steadyLoudness();
	await change("set_node_transform", near);
	// Moving the sound must no longer change its loudness, now that it is heard everywhere.
	await expect.poll(loudness).toBeCloseTo(everywhere, 1);
	await agent.call("delete_node", { nodeName: "Bell" });
});

test("automation scripts run on the editor's own engine, and the user's files stay", async () => {
	// Scripts of agents are written to the same folder, so this file shows whether something of
	// the user's is touched there.
	write("agentdata/mine.txt", "the user's own");
	await agent.call("create_primitive_mesh", { type: "cylinder", name: "Tree" });
	// Counted with "Tree" already in the scene, which explains the numbers below.
	const before = (await agent.call("get_active_scene"))["meshCount"];
	// The example is cut out of the reference that agents read, so it is tested exactly as they
	// are told it.
	const example = editorReference.slice(editorReference.indexOf("import { Tools }"), editorReference.indexOf("## When to use"));
	const run = async (name: string, content: string) => (await agent.call("run_agent_script", { name, content }))["result"];
	expect(await run("forest", example)).toBe("Scattered 200 trees.");
	const { instances } = await agent.call("create_instance", { sourceNodeName: "Tree", name: "Bush", count: 1000 });
	// Long lists are shortened in the middle: 250 entries, the text "500 more" and again 250 make
	// 501. All 1000 are created nevertheless.
	expect([instances.length, instances[250], instances.at(-1)]).toEqual([501, "500 more", { id, name: "Bush 999" }]);
	// 200 from the example and 1000 from the call above.
	expect((await agent.call("get_active_scene"))["meshCount"]).toBe(before + 1200);
	// The same name twice with different content: the second run must not return the result of the
	// first script.
	expect([await run("oak", "export const main = () => 1;"), await run("oak", "export const main = () => 2;")]).toEqual([1, 2]);
	// Throws only if the position is an instance of the class that the script itself imports. The
	// expected error thus proves that scripts and editor share one engine; with a second copy of
	// it the check would be false.
	const failing = `import { Vector3 } from "@korvale/core/Maths/math.vector";

export function main({ layout }) {
	if (layout.preview.scene.meshes[0].position instanceof Vector3) throw new Error("no such luck");
}`;
	expect(await agent.fail("run_agent_script", { name: "oak", content: failing })).toBe("no such luck (agentdata/oak.js:4)");
	// The text ends after 27 characters, where the closing brace is missing.
	expect(await agent.fail("run_agent_script", { name: "oak", content: "export const main = () => {" })).toContain("agentdata/oak.js:1:27");
	expect(readFileSync(pathOf("agentdata/mine.txt"), "utf8")).toBe("the user's own");
	await agent.call("delete_node", { nodeName: "Tree" });
	// One less than before: the 1200 instances go with their source, and "Tree" itself had been
	// counted.
	expect((await agent.call("get_active_scene"))["meshCount"]).toBe(before - 1);
});

test("in a project that isn't trusted the user is asked before anything of it runs", async () => {
	const key = "korvale-editor-trusted-projects";
	// The list is kept as it is and put back at the end, since later tests run scripts again.
	const trusted = await editor.page.evaluate((key) => localStorage.getItem(key)!, key);
	await editor.page.evaluate((key) => localStorage.setItem(key, "[]"), key);
	for (const [name, data] of Object.entries({
		play_scene: {},
		run_project: {},
		run_agent_script: { content: "export const main = () => 1;" },
	})) {
		// Must not be awaited before the click, as the call waits for the user's decision.
		const refused = agent.fail(name, data);
		await editor.page.getByRole("alertdialog").getByRole("button", { name: "Not now" }).click();
		expect(await refused, name).toBe("The user has not trusted this project, so nothing of it runs.");
	}
	// Listing opens no dialog. It tells the reason in the entry of the script and leaves out its
	// fields.
	const { scripts } = await agent.call("list_attached_scripts", { nodeName: "Walker" });
	expect(scripts[0]).toMatchObject({ properties: [], compileError: expect.stringContaining("has not trusted this project") });
	// Moving a node runs nothing of the project, so it needs no trust and must work without a
	// question.
	await agent.call("set_node_transform", { nodeName: "Walker", position: [400, 60, 0] });
	await editor.page.evaluate(([key, trusted]) => localStorage.setItem(key!, trusted!), [key, trusted]);
});

test("the user's undo history and what they type are left alone", async () => {
	const count = async () => (await agent.call("get_active_scene"))["meshCount"];
	const before = await count();
	// Two steps of the user, by the menu. They are what undo has to find later, beneath hundreds
	// of calls of the agent.
	await editor.click("Add", "Box Mesh");
	await editor.click("Add", "Sphere Mesh");
	// Three calls for each of 100 bricks. The last one of each round moves the parent, so "New
	// Box" ends at x = 99.
	const bricks = Array.from({ length: 100 }, (_, index): [string, PlainRecord][] => [
		["create_primitive_mesh", { type: "box", name: `Brick ${index}`, parentName: "New Box", position: [0, index, 0] }],
		["set_node_transform", { nodeName: `Brick ${index}`, rotation: [0, index, 0] }],
		["set_node_properties", { nodeName: "New Box", properties: { "position.x": index } }],
	]);
	await batch(...bricks.flat());
	expect(await count()).toBe(before + 102);
	const read = async () => {
		const { parentId, position } = await agent.call("get_node", { nodeName: "Brick 7" });
		return [parentId, position];
	};
	await editor.keys("Control+Z", "Control+Z");
	// Two steps back take the user's sphere and box away, not the agent's bricks. Without its
	// parent, brick 7 stays where it was in the world: [99, 0, 0] + [0, 7, 0].
	expect([await count(), await read()]).toEqual([before + 100, [null, [99, 7, 0]]]);
	await editor.keys("Control+Y", "Control+Y");
	// Redone, the brick hangs on the box again, with its position relative to it.
	expect([await count(), await read()]).toEqual([before + 102, [id, [0, 7, 0]]]);

	// Script, animation and light are hung on the box to see whether a deletion takes them along
	// and undo returns them.
	await agent.call("attach_script", { nodeName: "New Box", path: "src/turn.ts" });
	await agent.call("create_animation", { nodeName: "New Box", name: "Door", targetProperty: "rotation.y", keys });
	await agent.call("create_light", { type: "point", name: "Bulb", parentName: "New Box" });
	await agent.call("delete_node", { nodeName: "New Box" });
	// The box and its 100 bricks are gone, and of the additions the sphere is left. The animation
	// has no target any more and must vanish, too.
	expect([await count(), (await agent.call("list_animation_groups"))["groups"]]).toEqual([before + 1, []]);
	// A single step has to bring back the whole branch with its script, its animation and its
	// light.
	await editor.keys("Control+Z");
	expect([await count(), (await agent.call("list_animation_groups"))["groups"].length]).toEqual([before + 102, 1]);
	expect((await agent.call("get_node", { nodeName: "New Box" }))["metadata"].scripts).toHaveLength(1);
	expect(await agent.call("get_node", { nodeName: "Bulb" })).toMatchObject({ parentId: id });

	await agent.call("select_node", { nodeName: "New Sphere" });
	const name = editor.page.getByTestId("inspector").getByLabel("Name", { exact: true });
	await expect.poll(() => name.inputValue()).toBe("New Sphere");
	// The user is in the middle of a word when the agent changes another node. The field must keep
	// its focus and its text while the viewport goes on drawing.
	await name.fill("My ");
	await agent.call("set_node_transform", { nodeName: "New Box", position: [0, 0, 0] });
	await viewport.drawn(2);
	await editor.page.keyboard.type("ball");
	await editor.keys("Enter");
	// The box that the agent has changed is shown as selected once the user has finished the
	// field.
	await expect.poll(async () => (await agent.call("get_selected_nodes"))["nodes"][0].name).toBe("New Box");
	// Finding "My ball" proves that both parts of the typing arrived in the same field.
	await batch(["delete_node", { nodeName: "New Box" }], ["delete_node", { nodeName: "My ball" }]);
});

test("what the user has selected stays selected while an agent builds", async () => {
	const make = (name: string) => agent.call("create_primitive_mesh", { type: "box", name });
	const listSelected = async () => (await agent.call("get_selected_nodes"))["nodes"].map(({ name }: PlainRecord) => name);
	// Added by the user, hence selected by the user: the agent's next object must not take the
	// selection away.
	await editor.click("Add", "Box Mesh");
	await make("Brick");
	expect(await listSelected()).toEqual(["New Box"]);
	// The key must hit what the user sees selected. If the selection had moved on to "Brick", the
	// wrong object would be gone.
	await editor.keys("Delete");
	await expect.poll(() => row("New Box").count()).toBe(0);
	expect(await row("Brick").count()).toBe(1);
	// Nobody has anything selected now.
	await make("Tile");
	await make("Beam");
	// Without a choice of the user, the selection follows the agent's newest object.
	expect(await listSelected()).toEqual(["Beam"]);
	await editor.select("Beam");
	await make("Roof");
	expect(await listSelected()).toEqual(["Beam"]);
	// Their presses in the inspector count, too: fields that are redrawn in between get no click.
	const visible = editor.page.getByTestId("inspector").getByRole("switch", { name: "Visible" });
	// `boundingBox` gives null as long as the switch isn't visible, so it is asked again until
	// there is one.
	const { x, y } = await vi.waitUntil(() => visible.boundingBox()); // the inspector may just be about to show the selected mesh
	// Runs beside the press below and isn't awaited yet, so that the agent's changes fall between
	// pressing and releasing the mouse.
	const building = (async () => {
		for (let count = 0; count < 20; count++) {
			await agent.call("set_node_transform", { nodeName: "Roof", position: [0, count, 0] });
		}
	})();
	await editor.page.mouse.click(x + 5, y + 5, { delay: 300 });
	await building;
	// The switch belonged to "Beam", and the press has reached it in spite of the changes to
	// "Roof".
	expect(await agent.call("get_node", { nodeName: "Beam" })).toMatchObject({ isVisible: false });
	// An explicit wish to select something is followed, even over the user's choice.
	await agent.call("select_node", { nodeName: "Roof" });
	expect(await listSelected()).toEqual(["Roof"]);
	await batch(...["Brick", "Tile", "Beam", "Roof"].map((nodeName): [string, PlainRecord] => ["delete_node", { nodeName }]));
});

/** All but what differs between any two objects. */
function leaveOutNames(value: unknown): unknown {
	if (Array.isArray(value)) {
		return value.map(leaveOutNames);
	}
	// Matches "id", "parentId" and "materialIds", but neither "width" nor "idle": the capital
	// letter or the whole name decides.
	const isName = (key: string) => /(^id|Id|Ids|_id|delayLoadingFile)$/.test(key);
	// null is an object to `typeof` and has to be excepted, or `Object.entries` would throw.
	return typeof value === "object" && value !== null
		? Object.fromEntries(Object.entries(value).flatMap(([key, inner]) => (isName(key) ? [] : [[key, leaveOutNames(inner)]])))
		: value;
}

test("by hand or by tool, the files say the same", async () => {
	const scene = pathOf("assets/main.scene");
	const kinds = ["meshes", "lights", "cameras", "soundNodes", "nodeParticleSystemSets"];
	// Full paths of the files of these kinds, so that new ones can be told from old ones by
	// comparing two lists.
	const list = () => kinds.flatMap((kind) => readdirSync(join(scene, kind)).map((name) => join(scene, kind, name)));
	const read = (files: string[]) => {
		const records = files.map((file) => leaveOutNames(JSON.parse(readFileSync(file, "utf8"))) as PlainRecord);
		// Keyed by the object's name. Files of meshes keep it in their first mesh, the others at
		// the top. Two of the same name would fall together, which the count further down would
		// reveal.
		return Object.fromEntries(records.map((record) => [record["name"] ?? record["meshes"][0].name, record]));
	};
	const meshes = ["Box", "Plane", "Ground", "Sphere", "Capsule", "Cylinder", "Torus", "Torus Knot", "Skybox", "Empty"];
	const others = ["Point Light", "Directional Light", "Spot Light", "Hemispheric Light", "Free Camera", "Arc Rotate Camera"];
	await editor.save();
	// What the scene has already is left out of both comparisons.
	const before = list();
	for (const text of [...meshes.map((name) => `${name} Mesh`), ...others]) {
		await editor.click("Add", text);
	}
	const dropped = ["assets/fire.npss", "assets/sounds/wind.ogg"];
	await agent.call("select_node", { nodeName: "Floor" });
	for (const path of dropped) {
		await editor.drop(row("Floor").getByText("Floor"), "assets", pathOf(path));
		// The particle system appears under the name "fire", the sound under its path. For this
		// reason the tool is given the path as the sound's name below.
		await row(path === dropped[0] ? "fire" : path).waitFor();
	}
	await editor.select("New Box");
	await editor.drop(editor.page.getByText("Drag'n'drop a script here"), "assets", pathOf("src/turn.ts"));
	await expect.poll(() => viewport.field("Speed")).toBe("1");
	await editor.save();
	const byHand = list().filter((file) => !before.includes(file));
	// The same 18 objects in the same order, with the defaults of the tools. "Torus Knot" becomes
	// the type "torusknot".
	const made = await batch(
		...meshes.map((name): [string, PlainRecord] => ["create_primitive_mesh", { type: name.replace(" ", "").toLowerCase() }]),
		...["point", "directional", "spot", "hemispheric"].map((type): [string, PlainRecord] => ["create_light", { type }]),
		...["free", "arcrotate"].map((type): [string, PlainRecord] => ["create_camera", { type }]),
		["instantiate_particle_system", { path: dropped[0], emitterNodeName: "Floor" }],
		["create_sound", { path: dropped[1], name: dropped[1], parentName: "Floor" }],
	);
	// The first answer belongs to the box, which got the script by hand above.
	await agent.call("attach_script", { nodeId: made[0]!["id"], path: "src/turn.ts" });
	await editor.save();
	const byTool = list().filter((file) => !before.includes(file) && !byHand.includes(file));
	expect(read(byTool)).toEqual(read(byHand));
	// Equal but incomplete lists would pass the comparison, so the number is checked, too: 10 + 6
	// + 2.
	expect(Object.keys(read(byTool))).toHaveLength(meshes.length + others.length + dropped.length);
	// Deletions are steps, too: the user's own go with those that are undone.
	await editor.keys("Control+Z", ...byHand.map(() => "Control+Z"));
	// By id, because the user's objects had the same names.
	await batch(...made.map(({ id }): [string, PlainRecord] => ["delete_node", { nodeId: id }]));
});

test("all kinds of materials are seen", async () => {
	// Looks straight ahead at a height of 1130, far above the other objects, so that they don't
	// get into the picture.
	await agent.call("create_camera", { type: "free", name: "Judge", position: [0, 1130, -600], target: [0, 1130, 0] });
	await agent.call("set_active_camera", { nodeName: "Judge" });
	const empty = await agent.call<Buffer>("get_screenshot", { width: 400, height: 300 });
	for (const [index, { type }] of materialTypesCatalog.entries()) {
		const { id: materialId } = await agent.call("create_material", { type });
		// Four in a row at x = -195, -65, 65 and 195, and each further row 130 higher, beginning
		// at 1000. Number 5 stands at [-65, 1130, 0].
		const position = [((index % 4) - 1.5) * 130, 1000 + Math.floor(index / 4) * 130, 0];
		await batch(
			["create_primitive_mesh", { type: "sphere", name: `Ball ${type}`, position }],
			["set_mesh_material", { nodeName: `Ball ${type}`, materialId }],
		);
	}
	const image = await agent.call<Buffer>("get_screenshot", { width: 400, height: 300 });
	mkdirSync("tests/results", { recursive: true });
	writeFileSync("tests/results/agent-materials.png", image);
	for (const [index, { type }] of materialTypesCatalog.entries()) {
		// Where the middle of each ball lies in the picture, whose vertical axis points down.
		// Number 5 is at 0.405 and 0.5, at half the height, just as it is level with the camera.
		const at = [0.5 + ((index % 4) - 1.5) * 0.19, 0.76 - Math.floor(index / 4) * 0.26] as const;
		// Compared with the empty view at the same place. Each kind looks different, so it
		// suffices that something is seen there.
		expect(await readPixel(image, ...at), type).not.toEqual(await readPixel(empty, ...at));
	}
});

test("a model follows its newer file, and keeps what hangs on it", async () => {
	const newer = pathOf("lamps.gltf");
	// The same model with one part renamed, which makes it visible whether the scene shows the old
	// or the new file.
	writeFileSync(newer, readFileSync(join(models, "lamps.gltf"), "utf8").replaceAll('"floor"', '"carpet"'));
	await agent.call("attach_script", { nodeName: "Lamps", path: "src/turn.ts" });
	await agent.call("create_primitive_mesh", { type: "box", name: "Fly", parentName: "Lamps" });
	expect(await agent.call("import_asset", { sourcePath: newer, folder: "assets/models", overwrite: true })).toMatchObject({ reloaded: 1 });
	const [root] = await agent.call<PlainRecord[]>("get_scene_hierarchy", { rootNodeName: "Lamps" });
	const names = root!["children"].map(({ name }: PlainRecord) => name);
	// The renamed part has replaced the old one, while the box that was hung on the model by hand
	// is still there.
	expect([names.includes("carpet"), names.includes("floor"), names.includes("Fly")]).toEqual([true, false, true]);
	expect((await agent.call("get_node", { nodeName: "Lamps" }))["metadata"].scripts).toHaveLength(1);
});

test("the marketplace shows what is searched, and the user can end a download", async () => {
	const search = { source: "polyhaven", query: "sky", type: "hdris" };
	expect(await agent.call("search_marketplace", search)).toMatchObject({ results: [{ id: "evening_sky", type: "hdris" }] });
	await editor.sees("Evening Sky");
	const asset = { source: "polyhaven", assetId: "rock_floor", resolution: "1k" };
	// One file is kept from arriving, as the download must still be running when "Abort" is
	// clicked.
	services.spoil("/files/rock_nor_1k.jpg", "silent");
	const cancelled = agent.fail("download_marketplace_asset", asset);
	await editor.click("Abort");
	expect(await cancelled).toBe("Download aborted by user.");
	await editor.sees("Import of Rock Floor was cancelled and cleaned up.");
	services.mend();
	// The same asset again: the cancelled attempt must not have left anything that stands in its
	// way.
	expect(await agent.call("download_marketplace_asset", asset)).toMatchObject({
		downloadedPath: "assets/polyhaven/rock_floor",
		resolution: "1k",
	});
});

test("without frames every tool answers", async () => {
	// Holds back the animation frames, as in a window that isn't drawn. `push` returns the new
	// length, which serves as the number that callers expect from `requestAnimationFrame`. The
	// returned function restores the browser's own and hands it the waiting callbacks, so that
	// their loops go on.
	const release = await editor.page.evaluateHandle(() => {
		const { requestAnimationFrame } = window;
		const held: FrameRequestCallback[] = [];
		window.requestAnimationFrame = (callback) => held.push(callback);
		return () => {
			window.requestAnimationFrame = requestAnimationFrame;
			for (const callback of held) {
				requestAnimationFrame(callback);
			}
		};
	});
	const begun = Date.now();
	await agent.call("create_primitive_mesh", { type: "box", name: "Unseen" });
	expect(await agent.call("get_selected_nodes")).toMatchObject({ nodes: [{ name: "Unseen" }] });
	await agent.call("execute_batch");
	await agent.call("run_agent_script", { content: "export const main = () => 1;" });
	await agent.call("delete_node", { nodeName: "Unseen" });
	// A picture can't be taken without a frame. The tool has to say so and not wait for one.
	expect(await agent.fail("get_screenshot")).toBe("Failed to take a screenshot of the scene.");
	expect(Date.now() - begun).toBeLessThan(30_000);
	await release.evaluate((release) => release());
});

test("saved, all is there again, and calls that the user interrupts get an answer", async () => {
	// The script that was listed near the beginning: it was stopped at its limit, and the agent is
	// told so although the node was deleted long ago.
	expect((await endless)["scripts"][0]).toMatchObject({
		compileError: expect.stringContaining("didn't finish within 30 seconds"),
	});
	// The far last key keeps the animation running, so the scene is saved while it plays.
	await agent.call("create_animation", {
		nodeName: "Throne",
		name: "Door",
		targetProperty: "rotation.y",
		keys: [...keys, { frame: 1e6, value: 2 }],
	});
	await agent.call("play_animation_group", { name: "Door", from: 60, loop: false });
	const effects = await agent.call("get_camera_post_processes", { nodeName: "Second" });
	// A picture of 2 rows with 4 pixels, thus 8 times four bytes after the header.
	const panorama = ["#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 4\n", ...Array(8).fill(Buffer.from([64, 128, 255, 129]))];
	write("assets/sky.hdr", Buffer.concat(panorama.map((part) => Buffer.from(part))));
	expect(await agent.call("set_environment_texture", { texturePath: "assets/sky.hdr", createSkybox: true })).toEqual({ ok: true });
	await save();
	expect(await agent.call("run_project")).toEqual({ started: true });

	// Stays unanswered: the reload below comes while the user is still being asked.
	const asking = agent.fail("save_scene");
	await editor.sees("Save the project?");
	const building = agent.call("execute_batch", {
		actions: [
			{
				endpoint: "run_agent_script",
				data: { content: "export const main = () => new Promise((resolve) => { window.goOn = resolve; });" },
			},
			{ endpoint: "create_primitive_mesh", data: { type: "box" } },
		],
	});
	// Only now is the batch surely in its first action, which waits for `goOn`, and its second one
	// still to come.
	await editor.page.waitForFunction(() => "goOn" in window);
	await viewport.reset();
	// The first action ends when the scene is no longer the one in which the batch began. The box
	// that follows must not land in the new scene, which the count of 0 confirms.
	await editor.page.evaluate(() => (window as unknown as { goOn(): void }).goOn());
	expect((await building)["results"][1]).toMatchObject({ ok: false, error: expect.stringContaining("Another scene was opened meanwhile") });
	expect((await agent.call("get_active_scene"))["meshCount"]).toBe(0);

	await editor.page.reload();
	// The question is gone with the page, so the waiting call must end with an error instead of
	// waiting forever.
	expect(await asking).toContain("window has gone");
	expect(await agent.fail("get_active_scene")).toContain("window has gone");
	await agent.close();
	await editor.sees("Scene loaded and editor is ready.");
	viewport = await Viewport.of(editor);
	// The earlier bridge belongs to the window that has gone, as the error above shows, so a new
	// one is started as soon as the scene is loaded.
	bridge = await startAgent(editor);
	agent = await TestAgent.connect(bridge);
	// The effects are read back from the saved files. The camera is no longer the active one,
	// which is the only difference.
	expect(await agent.call("get_camera_post_processes", { nodeName: "Second" })).toEqual({ ...effects, isActive: false });
	expect(await agent.call("get_scene_settings")).toMatchObject({ environmentTexture: "assets/sky.hdr" });
	await agent.call("select_node", { nodeName: "default skybox" });
	expect(await agent.call("get_selected_nodes")).toMatchObject({ nodes: [{ name: "default skybox", materialId: id }] });
	// The animation was running when the scene was saved, yet the rotation is 0: the pose at rest
	// is kept, not the passing one. Material and script value are still those of the first test.
	expect(await agent.call("get_node", { nodeName: "Throne" })).toMatchObject({
		...{ materialId: id, rotation: [0, 0, 0], metadata: { scripts: [{ key: "turn.ts", values: { speed: { value: 3 } } }] } },
	});
});
