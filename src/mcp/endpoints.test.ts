/*
 * Checks that tools and their descriptions agree, and that calls are refused in time. Some tests
 * hand proxies to a handler to see which arguments it reads; others use a scene with two boxes, or
 * a bare window object whose tools are called through `execute_batch`. `handlers` are called where
 * the tool's own work matters, `MCPEndpoints` where the checks in front of it do. Activity and
 * leaving state live in modules outside the tests, so a test that sets them has to put them back.
 */
import { readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Mesh, MeshBuilder, type PlainRecord, type Scene } from "korvale";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSelectingEditor } from "../../tests/support/selecting-editor.ts";
import type { Editor } from "../editor/main.tsx";
import { setActivity, setLeavingScene } from "../tools/activity.ts";
import { setNodeLocked } from "../tools/node/metadata.ts";
import { projectConfiguration } from "../tools/project-configuration.ts";
import { tools } from "./descriptions/index.ts";
import { handlers, MCPEndpoints } from "./endpoints.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

// Frames come from a timer, so code that waits for the next one goes on without a window that
// draws.
vi.stubGlobal("requestAnimationFrame", (frame: () => void) => setTimeout(frame));

/** A tool gets no further than to its arguments. */
const nothing = new Proxy(
	{},
	{
		// Any read of the scene or editor ends the handler. It therefore has to read its arguments
		// before that, or they count as never read.
		get() {
			throw new Error("That was all.");
		},
	},
);

/** What a tool takes by name of its arguments, and whether it passes the rest on. */
async function listRead(name: string): Promise<{ names: string[]; takesRest: boolean }> {
	const names = new Set<string>();
	let takesRest = false;
	const data = new Proxy<PlainRecord>(
		{},
		{
			// `void` answers undefined, so to the handler each argument looks left out, while its
			// name is kept.
			get: (_, key) => void names.add(String(key)),
			// Spreading or listing the record asks for its keys, which tells that the handler
			// passes arguments on without naming them.
			ownKeys() {
				takesRest = true;
				return [];
			},
		},
	);
	try {
		// A handler may wait for something that never comes. After 20 milliseconds the race ends,
		// and the names read until then count.
		await Promise.race([handlers[name]!(nothing as Scene, data, nothing as never), new Promise((resolve) => setTimeout(resolve, 20))]);
	} catch {
		// as meant
	}
	return { names: [...names], takesRest };
}

/** The sources of all tools, where what is passed on is read. */
const sources = [
	"transform-values",
	"objects",
	"own-copy",
	"properties",
	...["lights-and-cameras", "meshes", "decals", "particles-and-sounds"].map((name) => `tools/${name}`),
]
	.map((name) => readFileSync(join(import.meta.dirname, `${name}.ts`), "utf8"))
	.join("\n");

test.each(Object.entries(tools))("%s reads what its description names", async (name, tool) => {
	const described = Object.keys(tool.arguments);
	const { names, takesRest } = await listRead(name);
	// One direction: whatever the handler reads must be described.
	expect(described).toEqual(expect.arrayContaining(names));
	const passedOn = described.filter((argument) => !names.includes(argument));
	// The other direction. Say a, b and c are described and only a is read: without passing on, b
	// and c fail. With it, each must occur as a whole word in the sources, so that `ranges`
	// doesn't stand for `range`.
	expect(takesRest ? passedOn.filter((argument) => !new RegExp(`\\b${argument}\\b`).test(sources)) : passedOn).toEqual([]);
});

test("each tool that agents see is there, and no other", () => {
	expect(Object.keys(MCPEndpoints).sort()).toEqual(Object.keys(tools).sort());
});

test("what the user has locked is left alone by all tools but those that look, hide or name it, and none puts anything into it", async () => {
	const { editor, scene } = createSelectingEditor();
	const [wall, chair] = ["wall", "chair"].map((name) => MeshBuilder.CreateBox(name, {}, scene)) as [Mesh, Mesh];
	setNodeLocked(wall, true);
	projectConfiguration.path = join(tmpdir(), "project.kvleditor");
	// The chair isn't locked, so when these tools refuse, it is because of the parent.
	const others = { nodeId: chair.id, sourceNodeId: chair.id, path: "assets/bell.ogg" };
	const isRefused = async (name: string, data: PlainRecord) => {
		try {
			await handlers[name]!(scene, { properties: { "position.x": 1 }, ...data }, { editor: editor as Editor });
			return false;
		} catch (error) {
			// Any other error counts as not refused, so a tool that fails for want of an argument
			// before it looks at the lock lands among the allowed ones.
			return String(error).includes('"wall" is locked');
		}
	};
	const listTaking = (argument: string) => Object.keys(tools).filter((name) => argument in tools[name]!.arguments);
	const allowed: string[] = [];
	for (const name of listTaking("nodeId")) {
		if (!(await isRefused(name, { nodeId: wall.id }))) {
			allowed.push(name);
		}
	}
	// Tools that look are dropped by the prefix of their name. The rest must be exactly these
	// four, so a new tool that ignores the lock fails here.
	expect(allowed.filter((name) => !/^(get|list|select|focus)_/.test(name)).sort()).toEqual([
		"rename_node",
		"set_active_camera",
		"set_camera_post_process",
		"set_mesh_visibility",
	]);
	for (const name of listTaking("parentId")) {
		expect(await isRefused(name, { ...others, parentId: wall.id }), name).toBe(true);
	}
	// Neither loop reaches this tool's `emitterNodeId`, so it is checked by itself.
	expect(await isRefused("instantiate_particle_system", { emitterNodeId: wall.id })).toBe(true);
});

/** A window with an open scene, and what happens when a tool is called there in a batch. */
function openWindow() {
	const layout = { preview: { scene: {} as Scene }, assets: { refresh: async () => {} } };
	const editor = { layout, state: { lastOpenedScenePath: "/game/assets/menu.scene" } };
	const run = async (actions: unknown): Promise<unknown[]> => {
		// With `continueOnError` a refused action becomes an entry of the results and doesn't end
		// the batch.
		const data = { actions, continueOnError: true };
		const answer = (await MCPEndpoints["execute_batch"]!(layout.preview.scene, data, { editor: editor as never })) as PlainRecord;
		return answer["results"].map(({ error, data }: PlainRecord) => error ?? data);
	};
	const call = async (endpoint: string) => String((await run([{ endpoint }]))[0]);
	return { editor, run, call };
}

test("a text in place of a number or a switch reaches no scene", () => {
	const wrong: [tool: string, data: PlainRecord, error: string][] = [
		["create_light", { type: "point", intensity: "bright" }, '"intensity" must be a number.'],
		["set_sound_properties", { nodeName: "Bell", volume: "loud" }, '"volume" must be a number.'],
		["import_asset", { sourcePath: "/a.png", overwrite: "false" }, '"overwrite" must be true or false.'],
		["set_scene_settings", { properties: "fog" }, '"properties" must be a record of values.'],
		["create_primitive_mesh", { type: "box", name: { first: "Box" } }, '"name" must be a text.'],
	];
	for (const [name, data, error] of wrong) {
		// The check throws before any promise is returned, hence no await. Had the scene been
		// touched first, the message would be "That was all." instead.
		expect(() => MCPEndpoints[name]!(nothing as Scene, data, { editor: nothing as never })).toThrow(new Error(error));
	}
});

const moments: [name: string, begin: (window: ReturnType<typeof openWindow>) => unknown, reason: string][] = [
	["a video is drawn", () => setActivity("rendering-video"), "A video of the scene is being drawn"],
	["the user closes the scene", () => setLeavingScene(true), "The user is closing the open scene"],
	[
		"agents haven't asked which scene is open now",
		async ({ editor, call }) => {
			// This call meets the first scene. The next line swaps the object, so later calls find
			// one that the agent hasn't asked about; its name, "menu", comes from
			// `lastOpenedScenePath`.
			await call("get_node");
			editor.layout.preview.scene = {} as Scene;
		},
		'The open scene is now "menu". Call get_active_scene first.',
	],
];

test.each(moments)("while %s, tools only look, in batches too", async (_name, begin, reason) => {
	// Runs even when an expectation fails, so the next case doesn't start in a blocked state.
	onTestFinished(() => {
		setActivity("editing");
		setLeavingScene(false);
	});
	const window = openWindow();
	await begin(window);
	const refused = new Set<string>();
	// `get_active_scene` is left out because calling it would end the third of these moments
	// halfway through the loop.
	for (const endpoint of Object.keys(tools).filter((name) => name !== "get_active_scene")) {
		if ((await window.call(endpoint)).includes(reason)) {
			refused.add(endpoint);
		}
	}
	// `get_screenshot` belongs to the refused ones, though it only seems to look. Filtering for
	// what is missing makes a failure name the tools.
	const changing = ["get_screenshot", "set_active_camera", "focus_node", "play_scene", "write_script", "save_scene", "run_agent_script"];
	expect(changing.filter((name) => !refused.has(name))).toEqual([]);
	expect(["get_node", "list_materials", "read_script", "get_console_logs"].filter((name) => refused.has(name))).toEqual([]);
	setActivity("editing");
	setLeavingScene(false);
	await window.call("get_active_scene");
	// With the block lifted, the call gets as far as the tool's own complaint about its missing
	// type.
	expect(await window.call("create_light")).toContain("Unknown light type");
});

test("lists and records within a text are read, and names without quotes", async () => {
	const { run } = openWindow();
	// Text within text: `data` is JSON, and so is the list of actions inside it. Both have to be
	// unpacked to give an empty batch.
	const inner = { endpoint: "execute_batch", data: JSON.stringify({ actions: "[]" }) };
	expect(await run(JSON.stringify([inner, { endpoint: "execute_batch", data: null }]))).toEqual([{ results: [] }, { results: [] }]);
	// The number 5 passes as a type and is answered by the tool, whereas 5 as the whole `data` is
	// turned down. Each action gets its own error.
	expect(
		await run([
			{ endpoint: "create_light", data: { type: 5 } },
			{ endpoint: "get_node", data: 5 },
		]),
	).toEqual(["Unknown light type: 5", '"data" must be a record of arguments.']);
	// An entry that is no record rejects the whole batch, even with `continueOnError`.
	await expect(run([null])).rejects.toThrow('"actions" must be a list');
});
