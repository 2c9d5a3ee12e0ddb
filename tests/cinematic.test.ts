import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let browser: AssetsBrowser;
let viewport: Viewport;
let tab: Locator;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	browser = new AssetsBrowser(editor);
	viewport = await Viewport.of(editor);
	await viewport.editor.evaluate((editor) => editor.setState({ enableExperimentalFeatures: true }));
	tab = editor.page.getByTestId("cinematic").filter({ visible: true });
}, 120_000);

const idOf = (name: string) => viewport.editor.evaluate(({ layout: { preview } }, name) => preview.scene!.getNodeByName(name)!.id, name);
const placeOf = async (name: string) => (await viewport.read(name, "position"))[0];

/** Pixels from frame 0, at scale 1 the frame itself. */
async function scrubTo(frame: number): Promise<void> {
	const ruler = tab.getByTestId("ruler");
	await editor.page.mouse.click((await ruler.boundingBox())!.x + frame, (await ruler.boundingBox())!.y + 5);
}

const key = (frame: number) => tab.getByRole("grid").getByRole("button", { name: `position, frame ${frame}`, exact: true });

test("a film moves a mesh, and leaves the scene as the user has made it", async () => {
	await browser.browse("assets");
	await browser.choose("Add", "Cinematic");
	await browser.cell("New Cinematic.cinematic").dblclick();
	await tab.getByTitle("Add Track").click();
	await editor.page.getByRole("menuitem", { name: "Property Track" }).click();
	const row = tab.getByRole("row").first();
	await editor.drop(row.getByRole("img"), "graph/node", await idOf("Sphere"));
	await row.getByRole("button", { name: "No property" }).click({ force: true });
	await row.getByRole("button", { name: "No property" }).click();
	await editor.page.getByRole("option", { name: "position", exact: true }).click();
	await key(60).waitFor();
	const rest = await placeOf("Sphere");

	// What is set by hand on a picture of the film belongs to the scene, and the key takes it.
	await scrubTo(60);
	await viewport.editor.evaluate(({ layout: { preview } }) => {
		(preview.scene!.getMeshByName("Sphere") as unknown as { position: { x: number } }).position.x += 100;
	});
	await key(60).click();
	await tab.getByRole("button", { name: "Set current value" }).click();
	await editor.keys("Control+z", "Control+y");
	await scrubTo(30);
	await expect.poll(() => placeOf("Sphere")).toBeCloseTo(rest + 50, 3);
	await editor.screenshot("cinematic-keys");

	await tab.hover();
	await editor.keys("Space");
	await expect.poll(() => placeOf("Sphere")).toBeGreaterThan(rest + 95);
	await editor.keys("Space");
	await expect.poll(() => placeOf("Sphere")).toBeCloseTo(rest + 50, 3);

	await tab.getByRole("button", { name: "Curves" }).click();
	await tab.getByTestId("curves").getByRole("button", { name: "x, frame 60" }).waitFor();
	await editor.screenshot("cinematic-curves");
	await tab.getByRole("button", { name: "Keys" }).click();

	await editor.click(tab.getByRole("menuitem", { name: "File" }), "Save");
	await editor.sees("Cinematic file saved.");
	const file = join(editor.projectFolder, "assets/New Cinematic.cinematic");
	const saved = readFileSync(file, "utf8");
	expect(JSON.parse(saved).tracks).toMatchObject([
		{ node: await idOf("Sphere"), propertyPath: "position", keyFrameAnimations: [{ frame: 0 }, { frame: 60 }] },
	]);
	await editor.click(tab.getByRole("menuitem", { name: "File" }), "Save");
	expect(readFileSync(file, "utf8")).toBe(saved);
});

test("a video shows every second frame in its own size, and leaves nothing but itself", async () => {
	await editor.click(tab.getByRole("menuitem", { name: "Render" }), "Render 720p");
	await editor.type("End frame", "4");
	const video = join(editor.projectFolder, "film.mp4");
	const before = readdirSync(editor.projectFolder);
	const asked = editor.application.dialogs.answerNext(video);
	await editor.page.getByRole("alertdialog").getByRole("button", { name: "Render" }).click();
	await asked;
	await expect.poll(() => existsSync(video), { timeout: 150_000 }).toBe(true);
	const probe = [
		"-v",
		"error",
		"-count_frames",
		"-show_entries",
		"stream=codec_type,width,height,nb_read_frames,r_frame_rate",
		"-of",
		"csv=p=0",
	];
	expect(execFileSync("ffprobe", [...probe, video], { encoding: "utf8" }).trim()).toBe("video,1280,720,60/1,4");
	await expect.poll(() => readdirSync(editor.projectFolder).sort()).toEqual([...before, "film.mp4"].sort());
}, 200_000);

/** Opens a film of these tracks in place of the one before. */
async function openFilm(name: string, tracks: object[]): Promise<void> {
	await closeFilm();
	const film = { name, framesPerSecond: 60, outputFramesPerSecond: 60, tracks };
	writeFileSync(join(editor.projectFolder, `assets/${name}.cinematic`), JSON.stringify(film, null, "\t"));
	await showAssets();
	await browser.browse("assets");
	await browser.cell(`${name}.cinematic`).dblclick();
	await tab.getByRole("row").first().waitFor();
}

const showAssets = () => editor.page.locator(".flexlayout__tab_button").filter({ hasText: "Assets Browser" }).click();

async function closeFilm(): Promise<void> {
	for (const button of await editor.page.locator(".flexlayout__tab_button").filter({ hasText: "Cinematic Editor" }).all()) {
		await button.getByTitle("Close").click();
	}
	await expect.poll(() => editor.page.getByTestId("cinematic").count()).toBe(0);
}

const isEnabled = (name: string) =>
	viewport.editor.evaluate(({ layout: { preview } }, name) => preview.scene!.getNodeByName(name)!.isEnabled(false), name);
const turnOf = async (name: string) => (await viewport.read(name, "rotation"))[1];
const readScene = () =>
	["box", "sphere"].map((name) => readFileSync(join(editor.projectFolder, `assets/main.scene/meshes/${name}.json`), "utf8"));

test("keys of all kinds are added, dragged and edited, and the scene stays the user's", async () => {
	await closeFilm();
	await editor.save();
	const [before, rest] = [readScene(), await placeOf("Sphere")];
	const key = (frame: number, x: number) => ({ type: "key", frame, value: [x, 0, 0] });
	await openFilm("Harbour", [
		{ node: await idOf("Sphere"), propertyPath: "position", keyFrameAnimations: [key(0, 0), key(60, 60), key(120, 60)] },
		{ animationGroup: "Walk/run", animationGroups: [] },
		{ keyFrameEvents: [{ type: "event", frame: 30 }] },
	]);
	const rows = tab.getByRole("row");
	const names = (row: number) =>
		rows
			.nth(row)
			.locator("[data-key]")
			.evaluateAll((keys) => keys.map((key) => key.ariaLabel));
	const at = async (row: number, frame: number) => {
		const [{ x }, { y, height }] = [(await tab.getByTestId("ruler").boundingBox())!, (await rows.nth(row).boundingBox())!];
		return { x: x + frame, y: y + height / 2 };
	};

	await editor.press(await at(1, 40), { button: "right" });
	await editor.click("Add Group Here");
	await expect.poll(() => names(1)).toEqual(["Walk/run, frame 40"]);

	// With Shift all later keys of all tracks go along. The first of ten steps is where the drag begins.
	await editor.page.keyboard.down("Shift");
	await editor.drag(await at(1, 42), await at(1, 62));
	await editor.page.keyboard.up("Shift");
	await expect.poll(() => names(0)).toEqual(["position, frame 0", "position, frame 78", "position, frame 138"]);
	expect([await names(1), await names(2)]).toEqual([["Walk/run, frame 58"], ["Key, frame 30"]]);
	await editor.keys("Control+z");
	await expect.poll(() => names(0)).toEqual(["position, frame 0", "position, frame 60", "position, frame 120"]);

	const fields = tab.getByRole("complementary", { name: "Key" });
	await editor.press(await at(1, 45));
	await editor.type(fields.getByLabel("Repeat Count"), "1");
	await editor.screenshot("cinematic-group-key");
	await editor.press(await at(2, 30));
	await fields.getByLabel("Event Type").click();
	await editor.page.getByRole("option", { name: "Set Enabled" }).click();
	await fields.getByRole("switch", { name: "Enabled" }).click();
	await editor.drop(fields.getByLabel("Node"), "graph/node", await idOf("Box"));
	const turn = await turnOf("Box");
	await scrubTo(70);
	await expect.poll(() => placeOf("Sphere")).toBeCloseTo(60, 3);
	expect(await turnOf("Box")).toBeCloseTo(1.5, 3);
	expect(await isEnabled("Box")).toBe(false);
	await editor.screenshot("cinematic-event-key");

	// Neither a save of the project nor the end of the tab makes the film's picture part of the scene.
	await editor.save();
	expect(readScene()).toEqual(before);
	await expect.poll(() => placeOf("Sphere")).toBeCloseTo(60, 3);
	await editor.press(await at(0, 60));
	await editor.type(fields.getByLabel("x").first(), "90");
	await expect.poll(() => placeOf("Sphere")).toBeGreaterThan(61);
	await editor.keys("Delete");
	await editor.click(tab.getByRole("menuitem", { name: "File" }), "Save");
	await editor.sees("Cinematic file saved.");
	await closeFilm();
	await editor.keys("Control+z");
	expect([await placeOf("Sphere"), await turnOf("Box"), await isEnabled("Box")]).toEqual([rest, turn, true]);
	expect(editor.readJson<{ tracks: object[] }>("assets/Harbour.cinematic").tracks).toMatchObject([
		{ keyFrameAnimations: [{ frame: 0 }, { frame: 60, value: [90, 0, 0] }, { frame: 120 }] },
		{ animationGroup: "Walk/run", animationGroups: [{ frame: 40, startFrame: 0, endFrame: 60, repeatCount: 1 }] },
		{ keyFrameEvents: [{ frame: 30, data: { type: "set-enabled", value: false, node: await idOf("Box") } }] },
	]);
});
