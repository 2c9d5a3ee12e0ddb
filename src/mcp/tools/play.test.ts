import { MeshBuilder, NullEngine, Scene, TransformNode, Vector3 } from "korvale";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createSceneEditor } from "../../../tests/support/scene-editor.ts";
import type { Editor } from "../../editor/main.tsx";
import { installingReason } from "../../project/install/check-dependencies.ts";
import { askForTrust } from "../../project/load/trust.ts";
import { setActivity } from "../../tools/activity.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { playHandlers } from "./play.ts";

// Vitest lifts these mocks above the imports, so play.ts already gets them when it loads.
vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../../project/load/trust.ts", () => ({ askForTrust: vi.fn(async () => true) }));
// Only the capture is replaced; the rest of the module stays real.
vi.mock("../../tools/scene/screenshot.ts", async (importActual) => ({
	...(await importActual<object>()),
	getBase64SceneScreenshot: async () => "data:image/png;base64,eA==",
}));
/** Node has no events of keys and pointers. */
class MadeEvent extends Event {
	/**
	 * The constructor of Event takes just the common options, so the others, such as `key` or
	 * `buttons`, are copied onto the event by hand.
	 */
	constructor(type: string, { bubbles, cancelable, ...others }: EventInit) {
		super(type, { bubbles: bubbles!, cancelable: cancelable! });
		Object.assign(this, others);
	}
}
vi.stubGlobal("KeyboardEvent", MadeEvent);
vi.stubGlobal("PointerEvent", MadeEvent);
vi.stubGlobal("MouseEvent", MadeEvent);

let editor: Editor;
let scene: Scene;
let play: ReturnType<typeof createPlay>;
let entries: { id: number; level: string; message: string; time: number }[];

/**
 * The id of an entry is its index in the list, which `nextEntryId` and `getEntriesSince` below
 * rely on.
 */
const write = (level: string, message: string) => entries.push({ id: entries.length, level, message, time: 0 });

/** Stands in for the viewport's play mode: `start` is what becomes of a start. */
function createPlay() {
	return {
		scene: null as Scene | null,
		starts: 0,
		start: () => {},
		async play() {
			this.starts++;
			setActivity("running");
			this.scene = new Scene(new NullEngine());
			// Comes last, so that the hook finds the new scene and may even stop the game at once.
			this.start();
		},
		stop() {
			setActivity("editing");
			// The scene is null when the game has already ended, and stopping again then does no
			// harm.
			this.scene?.dispose();
			this.scene = null;
		},
	};
}

/**
 * `Promise<never>` lets tests use any answer without a cast. Some handlers aren't async and throw
 * right here instead of rejecting.
 */
const call = (name: keyof typeof playHandlers, data: object = {}) => playHandlers[name](scene, data, { editor }) as Promise<never>;

beforeEach(() => {
	setActivity("editing");
	const made = createSceneEditor({ lastOpenedScenePath: "/project/assets/a.scene" });
	editor = made.editor as Editor;
	scene = made.scene;
	projectConfiguration.path = "/project/project.kvleditor";
	entries = [];
	play = createPlay();
	Object.assign(editor.layout.preview, { play, state: { playEnabled: true, playDisabledReason: "" } });
	Object.assign(editor.layout, {
		console: {
			// A getter, as the handlers have to see the number at the time they ask.
			get nextEntryId() {
				return entries.length;
			},
			getEntriesSince: (id: number) => entries.filter((entry) => entry.id >= id),
			error: (message: string) => write("error", message),
		},
	});
});

test("starts the game anew, and reports what it has written since", async () => {
	// Written before the start, so it must not turn up in the report.
	write("log", "before");
	play.start = () => {
		write("log", "[LOG] hello");
		// Blank entries are left out of the report.
		write("log", " ");
		write("warn", "[WARN] low");
	};
	const report = { errors: [], warnings: ["[WARN] low"], logs: ["[LOG] hello"] };
	// A negative duration is accepted and still gives a full report.
	expect(await call("play_scene", { durationMs: -5 })).toMatchObject({ playing: true, compiled: true, activeCamera: null, ...report });
	expect(await call("play_scene", { durationMs: 0 })).toMatchObject({ playing: true, ...report });
	expect(play.starts).toBe(2);
	play.start = () => {
		// The scene is unseen for 300 ms, longer than the 100 ms asked for. The entry written at
		// its end is still reported, so the duration can't count from the start alone.
		play.scene!.isUnseen = true;
		setTimeout(() => {
			write("log", "[LOG] seen");
			play.scene!.isUnseen = false;
		}, 300);
	};
	expect(await call("play_scene", { durationMs: 100 })).toMatchObject({ playing: true, logs: ["[LOG] seen"] });
	expect(await call("stop_scene")).toEqual({ playing: false, wasPlaying: true });
	expect(await call("stop_scene")).toEqual({ playing: false, wasPlaying: false });
});

test("returns soon with the reason when the game doesn't compile, or ends by itself", async () => {
	// Stops within the start itself, which is how a game that doesn't compile looks from outside.
	play.start = () => {
		write("error", "Failed to compile play scripts:\nsrc/a.ts:1");
		play.stop();
	};
	const errors = ["Failed to compile play scripts:\nsrc/a.ts:1"];
	expect(await call("play_scene")).toEqual({ playing: false, compiled: false, errors, warnings: [], logs: [] });

	// This game does start, and ends 50 ms later, so it counts as compiled.
	play.start = () => {
		setTimeout(() => {
			write("error", "Error while playing the scene: no");
			play.stop();
		}, 50);
	};
	const began = performance.now();
	const ended = { playing: false, compiled: true, activeCamera: null, fps: 0, errors: ["Error while playing the scene: no"] };
	expect(await call("play_scene", { durationMs: 30_000 })).toMatchObject(ended);
	// Far less than the 30 seconds asked for: the call returns once the game has ended.
	expect(performance.now() - began).toBeLessThan(10_000);
});

test("starts nothing without a project, its packages, a scene and the user's trust", async () => {
	const { state } = editor.layout.preview;
	Object.assign(state, { playEnabled: false, playDisabledReason: installingReason });
	await expect(call("play_scene")).rejects.toThrow(
		"The scene can't be played yet: the dependencies of the project are still being installed. Try again in a moment.",
	);
	// Any other reason is passed on word for word, without the advice to try again.
	Object.assign(state, { playDisabledReason: "The packages could not be installed." });
	await expect(call("play_scene")).rejects.toThrow("The scene can't be played yet: The packages could not be installed.");
	Object.assign(editor.layout.preview, { state: { playEnabled: true, playDisabledReason: "" } });
	// Two refusals, one for each call below; after them the mock grants trust again.
	vi.mocked(askForTrust).mockResolvedValueOnce(false).mockResolvedValueOnce(false);
	await expect(call("play_scene")).rejects.toThrow("not trusted");
	await expect(call("run_project")).rejects.toThrow("not trusted");
	projectConfiguration.path = null;
	await expect(call("play_scene")).rejects.toThrow("No project is open.");
	await expect(call("run_project")).rejects.toThrow("No project is open.");
	// None of the refusals above may have reached the play mode.
	expect(play.starts).toBe(0);
});

/** What reaches the viewport, in short. */
async function record(data: object, onEvent: (type: string) => void = () => {}) {
	await play.play();
	let isHidden = true;
	// The viewport gets its size only some time after its tab was selected, so the handler has to
	// wait for it. Read too early, the bounds would be empty.
	editor.layout.selectTab = (id) => void setTimeout(() => (isHidden = id !== "preview"));
	// The middle is at 10 + 100 / 2 = 60, the `clientX` of the pointer events expected below.
	const bounds = { left: 10, top: 0, width: 100, height: 50 };
	const nowhere = { left: 0, top: 0, width: 0, height: 0 };
	const target = Object.assign(new EventTarget(), { getBoundingClientRect: () => (isHidden ? nowhere : bounds) });
	const events: string[] = [];
	for (const type of ["keydown", "keyup", "pointerdown", "pointermove", "pointerup", "mousedown", "mouseup", "click"]) {
		target.addEventListener(type, (event) => {
			const { key, button, buttons, movementX, clientX } = event as unknown as Record<string, unknown>;
			// A key gives "keydown w". A pointer event gives its button, the buttons held and
			// `clientX`, as in "pointerdown 0 1 60"; a move has `movementX` in place of the
			// button.
			events.push([type, key ?? (type === "pointermove" ? movementX : button), ...(key ? [] : [buttons, clientX])].join(" "));
			onEvent(type);
		});
	}
	Object.defineProperty(play.scene!.getEngine(), "inputElement", { value: target });
	// A refusal becomes its message, so that a test can check it together with the events sent
	// until then.
	const answer = await call("simulate_input", data).catch((error: Error) => error.message);
	return { events, answer };
}

test("sends keys and pointer as a player does, and never leaves a key or a button pressed", async () => {
	// "W" and "shift" are sent as "w" and "Shift", and released in reverse order.
	const keys = ["keydown w", "keydown Shift", "keyup Shift", "keyup w"];
	expect((await record({ keys: ["W", "shift"], durationMs: 10, click: "left" })).events).toEqual([
		...keys,
		...["pointerdown 0 1 60", "mousedown 0 1 60"],
		...["pointerup 0 0 60", "mouseup 0 0 60", "click 0 0 60"],
	]);
	// The right button is 2 both as `button` and in `buttons`. It stays down while 100 pixels are
	// split into ten moves of 10, and no click follows its release.
	const drag = await record({ durationMs: 10, click: "right", holdClick: true, pointerMovement: [100, 0] });
	expect(drag.events).toEqual([
		...["pointerdown 2 2 60", "mousedown 2 2 60"],
		...Array(10).fill("pointermove 10 2 60"),
		...["pointerup 2 0 60", "mouseup 2 0 60"],
	]);

	// The game ends at the first move. No further move is sent, but the key and the button are
	// still released.
	const stopped = await record({ keys: ["w"], click: "left", holdClick: true, pointerMovement: [10, 0] }, (type) => {
		if (type === "pointermove") {
			play.stop();
		}
	});
	expect(stopped.events).toEqual([
		...["pointerdown 0 1 60", "mousedown 0 1 60", "keydown w", "pointermove 1 1 60"],
		...["keyup w", "pointerup 0 0 60", "mouseup 0 0 60"],
	]);
	expect(stopped.answer).toMatchObject({ playing: false, keys: ["w"], durationMs: 500 });

	// One unknown key refuses the whole call, so not even the valid "w" is pressed.
	const refused = await record({ keys: ["w", "Spacebar"] });
	expect(refused.events).toEqual([]);
	expect(refused.answer).toMatch(/^Unknown key "Spacebar"\. Use a character/);
});

test("reads nodes where they are in the game's world", async () => {
	// Throws at once rather than rejecting, so the call is wrapped in a function.
	expect(() => call("inspect_play_scene")).toThrow("The scene is not playing: start it with `play_scene` first.");
	await play.play();
	const parent = new TransformNode("parent", play.scene!);
	parent.position.x = 100;
	const box = MeshBuilder.CreateBox("box", {}, play.scene!);
	box.parent = parent;
	box.position.y = 1.23456;
	// World positions are rounded to three decimals: the parent adds 100 to x, and 1.23456 becomes
	// 1.235. A node that isn't found gives an error in its own place, and the others are still
	// answered.
	expect(await call("inspect_play_scene", { nodeIds: ["none"], nodeNames: ["box"] })).toMatchObject({
		nodes: [
			{ query: "none", error: "Node not found in the playing scene." },
			{ id: box.id, position: [100, 1.235, 0], rotation: [0, 0, 0] },
		],
	});
});

test("a picture comes without lights that take too long, and says so", async () => {
	let time = 0;
	// Each look at the clock moves it on by a second, so time runs out without any real waiting.
	vi.spyOn(performance, "now").mockImplementation(() => (time += 1000));
	onTestFinished(() => void vi.mocked(performance.now).mockRestore());
	let waits = 3;
	// Counts down at each question: from 3 it says yes twice and then no. Infinity stays Infinity
	// and never ends, and 0 says no at once.
	Object.defineProperty(scene.getEngine(), "renderer", { value: { isHoldingLights: () => --waits > 0 } });
	const image = { imageBase64: "eA==", mimeType: "image/png" };
	expect(await call("get_screenshot")).toEqual(image);
	waits = Number.POSITIVE_INFINITY;
	expect(await call("get_screenshot")).toEqual({ ...image, message: expect.stringContaining("lights are still missing") });
	waits = 0;
	// The picture follows the settings of the preview, and the message names those that make it
	// lack something.
	scene.lightsEnabled = false;
	scene.forceWireframe = true;
	expect(await call("get_screenshot")).toEqual({ ...image, message: expect.stringContaining("lacks it: Lights, Surfaces (wireframe).") });
});

test("hands out the newest entries of the console", async () => {
	for (const level of ["log", "warn", "error", "log"]) {
		write(level, level);
	}
	const ids = async (data: object) => ((await call("get_console_logs", data)) as { entries: { id: number }[] }).entries.map(({ id }) => id);
	expect(await ids({})).toEqual([0, 1, 2, 3]);
	// A limit of 0 still gives one entry, the newest.
	expect(await ids({ limit: 0 })).toEqual([3]);
	// `sinceId` includes the entry with that id, and the levels leave out the error with id 2.
	expect(await ids({ sinceId: 1, levels: ["log", "warn"] })).toEqual([1, 3]);
	expect(await call("get_console_logs")).toMatchObject({ nextId: 4 });
});

test("frames a node where it stands in the world, and refuses pictures that no page can hold", async () => {
	const parent = new TransformNode("parent", scene);
	parent.position.x = 1000;
	new TransformNode("child", scene).parent = parent;
	await call("focus_node", { nodeName: "child" });
	const { camera } = editor.layout.preview;
	// The child stands at x = 1000 through its parent, and the camera is 250 away from it on each
	// axis. Its local position would have given 250 for x.
	expect(camera!.position.asArray()).toEqual([1250, 250, 250]);
	// A dot product of 1 means that the camera looks straight along (-1, -1, -1), from where it
	// stands to the node.
	expect(Vector3.Dot(camera!.getDirection(new Vector3(0, 0, 1)), new Vector3(-1, -1, -1).normalize())).toBeCloseTo(1);
	await expect(call("get_screenshot", { width: 19_200, height: 1080 })).rejects.toThrow("19200 × 1080 can't be taken");
});
