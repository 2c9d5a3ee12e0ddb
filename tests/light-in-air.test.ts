/*
 * Checks the settings for light in the air by their effect on the picture: `brightness` measures
 * the view, and the tests compare values before and after a switch, an undo or a reopening. What
 * must last is also read from the saved scene files. The tests share one editor, and the first one
 * replaces both `editor` and `viewport` when it reopens the project, so the helpers look these
 * variables up at each call.
 */
import { readFileSync } from "node:fs";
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

/**
 * Labels such as "Enabled" occur in more than one section, so a field is looked up inside the
 * section whose heading button has exactly this title.
 */
const section = (title: string) =>
	editor.page.getByTestId("inspector").locator("section", { has: editor.page.getByRole("button", { name: title, exact: true }) });
const enabled = (title: string) => section(title).getByRole("switch", { name: "Enabled", exact: true });
const field = (title: string, label: string) => section(title).getByLabel(label, { exact: true });

/** Brightness of the whole view. */
async function brightness(): Promise<number> {
	await viewport.drawn(3);
	const { x, y, width, height } = await viewport.editor.evaluate(({ layout: { preview } }) =>
		preview.canvas!.getBoundingClientRect().toJSON(),
	);
	// Only the canvas is in the clip, so changes in the inspector don't count as light.
	const picture = await editor.page.screenshot({ clip: { x, y, width, height }, ...withoutToolbar });
	const { channels } = await sharp(picture).removeAlpha().stats();
	// The mean of red, green and blue, from 0 to 255. Alpha was removed, since a fourth channel
	// would be added to the sum and spoil the division by 3.
	return channels.reduce((sum, { mean }) => sum + mean, 0) / 3;
}

const lookThrough = (camera: string) =>
	editor.click(editor.page.getByRole("combobox", { name: "Camera" }), editor.page.getByRole("option", { name: camera, exact: true }));
const readConfig = () => JSON.parse(readFileSync(join(editor.projectFolder, "assets/main.scene/config.json"), "utf8"));

test("light in the air is one for all cameras, and stays through undo, save and the next session", async () => {
	await editor.select("Scene");
	const plain = await brightness();
	await editor.click(enabled("Volumetric Lighting"));
	await editor.type(field("Volumetric Lighting", "Intensity"), "8");
	await expect.poll(brightness).toBeGreaterThan(plain * 1.1);
	const bright = await brightness();

	// The value was typed while another camera was in use; finding 8 here shows that both share
	// one setting.
	await lookThrough("Orbit");
	expect(await field("Volumetric Lighting", "Intensity").inputValue()).toBe("8");
	// Switched off through "Orbit" and measured through "camera", so the change must reach the
	// camera that isn't in use.
	await editor.click(enabled("Volumetric Lighting"));
	await lookThrough("camera");
	// Precision 0 allows a difference below 0.5, and the -1 used further down one below 5, as two
	// renderings of the lit view needn't match closely.
	await expect.poll(brightness).toBeCloseTo(plain, 0);
	await editor.keys("Control+Z");
	await expect.poll(brightness).toBeCloseTo(bright, -1);

	await editor.save();
	expect(readConfig().volumetricLightingRenderingPipelineConfiguration).toMatchObject({ intensity: 8 });
	// Reopening gives a new window, so the viewport has to be fetched again as well.
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await editor.sees("Orbit");
	await expect.poll(brightness).toBeCloseTo(bright, -1);
});

test("a light's own section follows its switches, and looking at it saves nothing", async () => {
	const file = () => readFileSync(join(editor.projectFolder, "assets/main.scene/lights/sun.json"), "utf8");
	const before = file();
	await editor.select("Sky");
	expect(await section("Volumetric Lighting").count()).toBe(0);
	await editor.select("Sun");
	expect(await field("Volumetric Lighting", "Range Multiplier").count()).toBe(0);
	// Showing a section must not write default values into the light: after this save its file has
	// to be the same, character by character.
	await editor.save();
	expect(file()).toBe(before);

	const bright = await brightness();
	// The switch is on in the fixture, so this click turns it off: the view gets darker and the
	// section's fields disappear.
	await editor.click(enabled("Volumetric Lighting"));
	await expect.poll(brightness).toBeLessThan(bright * 0.95);
	expect(await field("Volumetric Lighting", "Volume Intensity").count()).toBe(0);
	await editor.keys("Control+Z");
	await expect.poll(brightness).toBeCloseTo(bright, -1);
	await field("Volumetric Lighting", "Volume Intensity").waitFor();
});

test("rays come from the mesh whose row is dropped", async () => {
	await editor.select("Scene");
	await editor.click(enabled("Volumetric Light Scattering"));
	const zone = section("Volumetric Light Scattering").getByLabel("Mesh", { exact: true });
	// The text before any drop is the measure for both a refused drop and an undone one.
	const first = await zone.innerText();
	// A lamp is no mesh, so the field must not take it.
	await editor.drop(zone, "graph/node", "lamp");
	expect(await zone.innerText()).toBe(first);
	await editor.drop(zone, "graph/node", "sphere");
	await expect.poll(() => zone.innerText()).toContain("Sphere");
	await editor.keys("Control+Z");
	await expect.poll(() => zone.innerText()).toBe(first);
	await editor.keys("Control+Y");
	await expect.poll(() => zone.innerText()).toContain("Sphere");
	await editor.save();
	// `rendering` is a list of entries, and the one wanted is the one that has this effect. The
	// file keeps the mesh's id, "sphere", while the field shows its name, "Sphere".
	const { vlsPostProcess } = readConfig().rendering.find((entry: Record<string, unknown>) => entry["vlsPostProcess"]);
	expect(vlsPostProcess).toMatchObject({ meshId: "sphere", exposure: 0.3 });
});
