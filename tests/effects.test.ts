/*
 * Checks that post-processing belongs to the camera that has it, and that it survives undo,
 * saving, a new session and the removal of its camera. The effect is measured as brightness of a
 * small patch of background, and an exposure of 0.1 makes the change large enough to tell apart.
 * The tests build on each other in this order: the dark look that the first one leaves on "camera"
 * is the starting point of the later ones. After the reopening, `editor` and `viewport` are
 * replaced, and the helpers read them anew at each call.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport, withoutToolbar } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("every-kind");
	viewport = await Viewport.of(editor);
	await editor.sees("Orbit");
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
		await editor.keys("Escape", "Escape");
	}
});

const section = (title: string) =>
	editor.page.getByTestId("inspector").locator("section", { has: editor.page.getByRole("button", { name: title, exact: true }) });
/**
 * It clicks the switch and does not look at its state, so a second call turns the effect off
 * again.
 */
const enable = (title: string) => editor.click(section(title).getByRole("switch", { name: "Enabled", exact: true }));

/** Brightness of the background above all things. */
async function brightness(): Promise<number> {
	await viewport.drawn(3);
	const { right, top } = await viewport.editor.evaluate(({ layout: { preview } }) => preview.canvas!.getBoundingClientRect().toJSON());
	// The patch is 4 by 4 pixels near the upper right corner. For a canvas with its right edge at
	// 1000 and its top at 50, it starts at x 970 and y 60.
	const picture = await editor.page.screenshot({ clip: { x: right - 30, y: top + 10, width: 4, height: 4 }, ...withoutToolbar });
	const { channels } = await sharp(picture).removeAlpha().stats();
	// The strongest channel counts, on a scale up to 255: means of 40, 60 and 90 give 90.
	return Math.max(...channels.map(({ mean }) => mean));
}

const lookThrough = (camera: string) =>
	editor.click(editor.page.getByRole("combobox", { name: "Camera" }), editor.page.getByRole("option", { name: camera, exact: true }));

test("each camera has a look of its own, through switches, undo, save and the next session", async () => {
	await editor.select("Scene");
	const plain = await brightness();
	await enable("Rendering Pipeline");
	// A precision of -1 allows a difference below 5. With its default values the pipeline should
	// leave the background nearly as it was.
	await expect.poll(brightness).toBeCloseTo(plain, -1);
	await editor.type(section("Image Processing").getByLabel("Exposure", { exact: true }), "0.1");
	await expect.poll(brightness).toBeLessThan(plain / 2);

	await lookThrough("Orbit");
	// The other camera has no pipeline, so the section has to vanish and must return with its
	// value for the first camera.
	await expect.poll(() => section("Image Processing").count()).toBe(0);
	await lookThrough("camera");
	await expect.poll(brightness).toBeLessThan(plain / 2);
	expect(await section("Image Processing").getByLabel("Exposure", { exact: true }).inputValue()).toBe("0.1");

	await editor.save();
	// Reads the file again at each call, so it can also be used after the session has changed.
	const read = () => JSON.parse(readFileSync(join(editor.projectFolder, "assets/main.scene/config.json"), "utf8")).rendering;
	const records = read().map((entry: Record<string, unknown>) => entry.defaultRenderingPipeline);
	// Cameras without a pipeline are dropped first. The lengths have to match as well, so exactly
	// one camera may have a record.
	expect(records.filter(Boolean)).toMatchObject([{ exposure: 0.1 }]);

	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await editor.sees("Orbit");
	await editor.select("Scene");
	await expect.poll(brightness).toBeLessThan(plain / 2);
	// The pipeline came back switched on, so this click turns it off. The undo must restore the
	// exposure too, as the comparison of the saved records shows.
	await enable("Rendering Pipeline");
	await expect.poll(brightness).toBeCloseTo(plain, -1);
	await editor.keys("Control+Z");
	await expect.poll(brightness).toBeLessThan(plain / 2);
	await editor.save();
	expect(read().map((entry: Record<string, unknown>) => entry.defaultRenderingPipeline)).toEqual(records);
});

test("a saved picture of another size shows what the view shows, effects that gather several pictures included", async () => {
	await editor.select("Scene");
	await enable("Temporal Anti-aliasing (TAA)");
	const seen = await brightness();
	const path = join(editor.projectFolder, "shot.png");
	// The answer is prepared before the click that opens the dialog, and awaited only afterwards;
	// awaiting it here would block the click.
	const asked = editor.application.dialogs.answerNext(path);
	await editor.click(editor.page.getByRole("menuitem", { name: "Preview", exact: true }), "Screenshot", "512x512");
	await asked;
	await expect.poll(() => existsSync(path)).toBe(true);
	await expect
		.poll(async () => {
			// The file may exist before it is completely written. A failed read is simply tried
			// again by the poll.
			const { data, info } = await sharp(path).removeAlpha().raw().toBuffer({ resolveWithObject: true });
			// Three bytes per pixel: at a width of 512 this is pixel 20 * 512 - 20 = 10220, bytes
			// 30660 to 30662. It lies in the 20th row, 20 pixels from the right edge.
			const corner = Math.max(...data.subarray((20 * info.width - 20) * 3, (20 * info.width - 19) * 3));
			return [info.width, info.height, Math.abs(corner - seen) < 4];
		})
		.toEqual([512, 512, true]);
	await editor.keys("Control+Z");
	await expect.poll(() => section("Temporal Anti-aliasing (TAA)").getByRole("switch").getAttribute("aria-checked")).toBe("false");
});

test("one switch shows the plain scene; a removed camera comes back with its effects", async () => {
	const dark = await brightness();
	await editor.click("Options", "Post-processes enabled");
	await editor.keys("Escape");
	// Works only while "camera" still has the low exposure from the first test.
	await expect.poll(brightness).toBeGreaterThan(dark * 2);
	await editor.click("Options", "Post-processes enabled");
	await editor.keys("Escape");
	await expect.poll(brightness).toBeCloseTo(dark, -1);

	await lookThrough("Orbit");
	await editor.select("Scene");
	await enable("Rendering Pipeline");
	await lookThrough("camera");
	await editor.select("Orbit");
	// Deletes the camera and restores it at once. The section that is awaited below shows that its
	// pipeline came back with it.
	await editor.keys("Delete", "Control+Z");
	await lookThrough("Orbit");
	await editor.select("Scene");
	await section("Image Processing").waitFor();
	await lookThrough("camera");
});

test("a double click on a slider of the colour curves puts its default back", async () => {
	await editor.select("Scene");
	await enable("Color Curves");
	const hue = section("Color Curves").getByRole("slider").first();
	// End moves the slider to its maximum, 360, so that the default of 30 is clearly a change.
	await hue.press("End");
	await expect.poll(() => hue.inputValue()).toBe("360");
	await hue.dblclick();
	await expect.poll(() => hue.inputValue()).toBe("30");
});
