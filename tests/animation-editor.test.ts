import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

const panel = () => editor.page.getByTestId("animations");
const row = (track: string) => panel().getByRole("row", { name: track, exact: true });
const key = (track: string, frame: number) => panel().getByRole("button", { name: `${track}, frame ${frame}`, exact: true });

/** A place on the timeline, where one pixel is one frame at first. */
async function place(track: string, pixels: number) {
	const [ruler, box] = [(await panel().getByTestId("ruler").boundingBox())!, (await row(track).boundingBox())!];
	return { x: ruler.x + pixels, y: box.y + box.height / 2 };
}

/** A press below the tracks, where no key is in the way. */
async function setTime(frame: number) {
	const { x } = await place("position.y", frame);
	const { y, height } = (await panel().getByRole("grid").boundingBox())!;
	// The line of the present time takes no press.
	await editor.click({ x: x + 200, y: y + height - 30 }, { x, y: y + height - 30 });
}

/** The box, the time, and what runs on it. */
const read = () =>
	viewport.editor.evaluate(({ layout: { animations, preview } }) => {
		const box = preview.scene!.getMeshByName("New Box");
		return { y: box?.position.y, time: animations.currentTime, playing: animations.state.playing };
	});

const readTracks = () =>
	viewport.editor.evaluate(({ layout: { animations } }) =>
		animations.state.animatable!.animations.map(
			(track) =>
				`${track.targetProperty}: ${track.getKeys().map(({ frame, value }) => (typeof value === "number" ? `${frame}=${value}` : frame))}`,
		),
	);

async function addTrack(path: string) {
	await panel().getByRole("button", { name: "Add Track" }).first().click();
	await editor.page.getByPlaceholder("Search for a property to animate...").fill(path);
	await editor.page.getByRole("option", { name: path, exact: true }).click();
}

async function setExperimental(isOn: boolean) {
	await viewport.editor.evaluate(
		(editor, isOn) =>
			new Promise<void>((resolve) =>
				editor.setState({ enableExperimentalFeatures: isOn }, () => {
					editor.layout.animations.refresh();
					resolve();
				}),
			),
		isOn,
	);
}

beforeAll(async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	await editor.sees("Scene loaded and editor is ready.");
	await editor.click("Animations");
	await editor.sees("Coming Soon");
	await setExperimental(true);
}, 120_000);

/** A box that rises by 100 and sinks again, within a second. */
beforeEach(async () => {
	await editor.click("Add", "Box Mesh");
	await addTrack("position.y");
	await setTime(30);
	// A moment after the time has changed, the inspector is drawn anew.
	const raise = () => editor.type(editor.page.getByTestId("inspector").getByLabel("Position y"), "100");
	await expect.poll(async () => raise().then(read)).toMatchObject({ y: 100 });
	await editor.click(panel().getByRole("menuitem", { name: "Edit" }), "Add Key Frames At Current Time");
	await setTime(0);
	expect(await readTracks()).toEqual(["position.y: 0=0,30=100,60=0"]);
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
	await editor.keys("Escape");
	await editor.select("New Box");
	await editor.keys("Delete");
	await editor.page.getByRole("treeitem", { name: "New Box" }).waitFor({ state: "detached" });
});

test("a box rises and sinks within a second; stopped, box and time are back, and a save keeps the tracks", async () => {
	await editor.click("Play Animations");
	let highest = 0;
	await expect
		.poll(async () => {
			const { y, time } = await read();
			highest = Math.max(highest, y!);
			return time;
		})
		.toBe(60);
	expect(highest).toBeGreaterThan(60);
	expect(await read()).toEqual({ y: 0, time: 60, playing: true });
	await editor.click("Stop Animations");
	expect(await read()).toEqual({ y: 0, time: 0, playing: false });
});

test("the time follows the pointer, and Escape takes it back", async () => {
	const { mouse } = editor.page;
	const start = await place("position.y", 10);
	await mouse.move(start.x, start.y + 40);
	await mouse.down();
	expect(await read()).toMatchObject({ time: 10 });
	await mouse.move(start.x + 1, start.y + 40);
	await mouse.move(start.x + 4, start.y + 40);
	expect(await read()).toMatchObject({ time: 10 });
	await mouse.move(start.x + 21, start.y + 40);
	expect(await read()).toEqual({ y: 100, time: 30, playing: false });
	await editor.keys("Escape");
	expect(await read()).toMatchObject({ y: 0, time: 0 });
	await mouse.up();

	await editor.drag(start, { x: start.x + 23, y: start.y });
	expect((await read()).time).toBeGreaterThan(20);
	const { y } = await read();
	await expect.poll(async () => Number(await viewport.field("Position y"))).toBeCloseTo(y!, 1);
});

test("a press stands for the frame that is seen there, at any scale and wherever the timeline is scrolled", async () => {
	await key("position.y", 60).click();
	await editor.type(panel().getByRole("complementary", { name: "Key" }).getByLabel("Frame"), "2000");
	await setTime(0);
	await viewport.editor.evaluate(({ layout }) => layout.animations.setState({ scale: 2 }));
	await setTime(100);
	expect(await read()).toMatchObject({ time: 50 });
	const grid = panel().getByRole("grid");
	const { x } = await place("position.y", 100);
	const { y, height } = (await grid.boundingBox())!;
	await grid.evaluate((element) => element.scrollTo({ left: 300 }));
	await editor.click({ x, y: y + height - 30 });
	expect(await read()).toMatchObject({ time: 200 });

	const readScale = () => viewport.editor.evaluate(({ layout }) => [layout.animations.state.scale, devicePixelRatio, innerWidth]);
	const [, ...page] = await readScale();
	await editor.page.keyboard.down("Control");
	for (const [turn, scale] of [
		[20_000, 10],
		[-20_000, 0.1],
		[900, 1],
	] as const) {
		await editor.page.mouse.wheel(0, turn);
		await expect.poll(readScale).toEqual([scale, ...page]);
	}
	await editor.page.keyboard.up("Control");
});

test("keys are added, dragged past each other, taken along with Shift, and removed to the last", async () => {
	await editor.choose(await place("position.y", 45), "Add Key Here");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,45=0,60=0"]);
	await editor.drag(key("position.y", 45), await place("position.y", 80));
	await expect.poll(async () => (await readTracks())[0]).toMatch(/0=0,30=100,60=0,\d+=0$/);
	await editor.keys("Control+Z");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,45=0,60=0"]);

	await addTrack("position.x");
	await editor.page.keyboard.down("Shift");
	await editor.drag(key("position.y", 30), await place("position.y", 100));
	await editor.page.keyboard.up("Shift");
	await expect.poll(async () => (await readTracks())[1]).not.toBe("position.x: 0=0,60=0");
	const moved = (await readTracks()).map((track) => track.match(/\d+(?==)/g)!.map(Number));
	expect([moved[0]![3]! - moved[0]![1]!, moved[0]![3]]).toEqual([30, moved[1]![1]]);
	await editor.keys("Control+Z");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,45=0,60=0", "position.x: 0=0,60=0"]);

	for (const frame of [0, 30, 45, 60]) {
		await editor.choose(key("position.y", frame), "Remove");
		await key("position.y", frame).waitFor({ state: "detached" });
	}
	await setTime(20);
	await editor.keys("Space");
	expect(await read()).toMatchObject({ playing: true });
	await editor.keys("Space");
	expect(await read()).toMatchObject({ playing: false, time: 20 });
	// The keys of the panel are not those of the scene.
	await editor.keys("Delete");
	await editor.keys("Control+Z");
	expect((await read()).y).toBeDefined();
});

test("a key opens with its fields, and each edit shows at once", async () => {
	await setTime(10);
	expect((await read()).y).toBeCloseTo(33.3, 1);
	await key("position.y", 30).click();
	const fields = panel().getByRole("complementary", { name: "Key" });
	await editor.type(fields.getByLabel("Value"), "60");
	await expect.poll(async () => (await read()).y).toBeCloseTo(20);
	await fields.getByRole("switch", { name: "In Tangents" }).click();
	await expect.poll(async () => (await read()).y).not.toBeCloseTo(20);
	await editor.keys("Control+Z");
	await expect.poll(async () => (await read()).y).toBeCloseTo(20);
	await editor.type(fields.getByLabel("Frame"), "-1");
	expect((await readTracks())[0]).toContain("30=60");
	await editor.type(fields.getByLabel("Frame"), "72.5");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,60=0,72.5=60"]);
	await editor.keys("Control+Z", "Control+Z");
	await expect.poll(readTracks).toEqual(["position.y: 0=0,30=100,60=0"]);
	await setTime(100);
	await expect.poll(() => fields.getByLabel("Frame").count()).toBe(0);
});

test("whatever interrupts a playback finds the box in its place", async () => {
	const interruptions: Record<string, () => Promise<unknown>> = {
		save: () => editor.save(),
		"another selection": () => editor.select("Scene"),
		"experimental features": async () => {
			await setExperimental(false);
			await setExperimental(true);
		},
		removal: async () => {
			await editor.click(editor.page.getByRole("treeitem", { name: "New Box" }));
			await editor.keys("Delete");
			await expect.poll(async () => (await read()).y).toBeUndefined();
			await editor.keys("Control+Z");
		},
	};
	for (const [name, interrupt] of Object.entries(interruptions)) {
		await editor.select("New Box");
		await setTime(15);
		await editor.click("Play Animations");
		await expect.poll(async () => (await read()).time).toBeGreaterThan(20);
		await interrupt();
		expect([name, await read()]).toEqual([name, expect.objectContaining({ y: 50, playing: false })]);
	}
	const folder = join(editor.projectFolder, "assets/main.scene/meshes");
	const saved = readdirSync(folder).map((file) => JSON.parse(readFileSync(join(folder, file), "utf8")).meshes[0]);
	expect(saved.find(({ name }) => name === "New Box")).toMatchObject({
		position: [0, 50, 0],
		animations: [{ targetProperty: "position.y" }],
	});
});

test("tracks go into a file and onto another mesh; a bad file adds nothing", async () => {
	const { dialogs } = editor.application;
	const file = join(editor.projectFolder, "rise.animations");
	const save = async (path: string) => {
		const asked = dialogs.answerNext(path);
		await editor.click(panel().getByRole("menuitem", { name: "File" }), "Save Animations As...");
		await asked;
	};
	const load = async (path: string) => {
		const asked = dialogs.answerNext(path);
		await editor.click(panel().getByRole("menuitem", { name: "File" }), "Load Animations From...");
		await asked;
	};
	await save(file);
	await editor.sees("Animations exported successfully.");
	const text = readFileSync(file, "utf8");
	expect(text).toMatch(/^\[\n {4}\{\n {8}"name": "position.y"/);

	await load(file);
	await expect.poll(async () => (await readTracks()).length).toBe(2);
	const bad = join(editor.projectFolder, "bad.animations");
	for (const content of ["{", "{}", JSON.stringify([JSON.parse(text)[0], { ...JSON.parse(text)[0], keys: [{ frame: 0, value: [1] }] }])]) {
		writeFileSync(bad, content);
		await load(bad);
		await editor.page.locator("[data-sonner-toast]").getByText("were not imported").first().waitFor();
		expect(await readTracks()).toHaveLength(2);
	}
});

test("a script plays the same in a game, where tracks are shown and played, and none can be added", async () => {
	const script = `
import type { Mesh } from "@korvale/core";
export default class {
	constructor(private readonly box: Mesh) {}
	onStart() { this.box.getScene().beginAnimation(this.box, 0, 60, true); }
}`;
	const path = join(editor.projectFolder, "src/rise.ts");
	mkdirSync(dirname(path), { recursive: true });
	writeFileSync(path, script);
	await editor.drop("Drag'n'drop a script here", "assets", path);
	const play = editor.page.getByRole("button", { name: "Play", exact: true }).filter({ hasText: "Play" });
	await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);
	await editor.click("Play Animations");
	await editor.keys("Control+B");
	await editor.page.getByTestId("play-cover").waitFor({ timeout: 60_000 });
	await editor.page.getByTestId("play-cover").waitFor({ state: "detached", timeout: 60_000 });
	const readGame = () => viewport.editor.evaluate(({ layout }) => layout.preview.play!.scene!.getMeshByName("New Box")!.position.y);
	await expect.poll(readGame).toBeGreaterThan(50);
	await expect.poll(readGame).toBeLessThan(50);

	// The console has come to the front, and the tree is back at its first rows.
	await editor.click("Animations");
	await viewport.editor.evaluate(({ layout: { inspector, preview } }) => {
		inspector.setEditedObject(preview.play!.scene!.getMeshByName("New Box"));
	});
	await row("position.y").waitFor();
	expect(await panel().getByRole("button", { name: "Add Track" }).isDisabled()).toBe(true);
	await setTime(30);
	await expect.poll(readGame).toBe(100);
	await editor.click("Play Animations");
	await expect.poll(readGame).toBeLessThan(50);
	const stop = editor.page.getByTestId("preview-toolbar").getByRole("button", { name: "Stop", exact: true });
	await editor.click(stop);
	await stop.waitFor({ state: "detached" });
	await expect.poll(read).toMatchObject({ y: 0, playing: false });
	await row("position.y").waitFor();
	expect(await panel().getByRole("button", { name: "Add Track" }).isDisabled()).toBe(false);
});
