import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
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
	tab = editor.page.getByTestId("cinematic");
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
