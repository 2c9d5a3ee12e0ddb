/*
 * Watches particle effects by two measures: the number of active particles that the scene reports,
 * and the share of bright pixels in the middle of the view. The first two tests share a window and
 * run in order, since the second begins by deleting the box that the first has left. Reopening the
 * project or opening another one replaces both shared variables; the helpers read them at each
 * call and so follow.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
}, 120_000);

// The name of a failed test, cut to 40 characters, names the picture of the window as it was at
// that moment.
afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name.slice(0, 40));
	}
});

const row = (name: string) => editor.page.getByRole("treeitem", { name, exact: true });
const flying = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.scene!.getActiveParticles());

/** How much of the middle of the view is as bright as white. */
async function readGlow(): Promise<number> {
	// The origin of the scene is where the new box stands, so a square of 200 pixels around its
	// place on the page catches what burns there.
	const { x, y } = await viewport.toPage([0, 0, 0]);
	const picture = await editor.page.screenshot({ clip: { x: x - 100, y: y - 100, width: 200, height: 200 } });
	const { data } = await sharp(picture).removeAlpha().greyscale().raw().toBuffer({ resolveWithObject: true });
	// The result lies between 0 and 1: if 8000 of 40000 values are above 240, it is 0.2.
	return data.filter((value) => value > 240).length / data.length;
}

test("a first fire on the graphics card: added below a mesh, started, seen, stopped, undone and found again", async () => {
	await editor.click("Add", "Box Mesh");
	await editor.press(row("New Box"), { button: "right" });
	await editor.click(editor.page.getByRole("menu").getByText("Add", { exact: true }), "GPU Particle System");
	const system = row("New GPU Particle System");
	await expect.poll(() => system.getAttribute("aria-selected")).toBe("true");
	// With the system selected, the gizmo holds the mesh below which it was added.
	expect(await viewport.editor.evaluate(({ layout: { preview } }) => preview.gizmo.attachedObject?.name)).toBe("New Box");
	expect(await flying()).toBe(0);
	const before = await readGlow();

	const inspector = editor.page.getByTestId("inspector");
	await inspector.getByRole("button", { name: "Start", exact: true }).click();
	// The brightness of before is the measure, because the background and the box may already have
	// bright spots of their own.
	await expect.poll(readGlow).toBeGreaterThan(before + 0.2);
	expect(await flying()).toBeGreaterThan(100);
	await editor.screenshot("gpu particles");

	for (const [command, isFlying] of [
		["Stop all Particle Systems", false],
		["Start all Particle Systems", true],
	] as const) {
		await editor.keys("Control+p");
		await editor.type(editor.page.getByPlaceholder("Type a command or search..."), command);
		await expect.poll(async () => (await flying()) > 0).toBe(isFlying);
	}

	await inspector.getByLabel("Random Texture Size").click();
	await editor.page.getByRole("option", { name: "256px", exact: true }).click();
	// A fraction is dropped, so 50.9 gives 50 particles. Together with the texture size that makes
	// two steps, which is why two undos follow before the old capacity is expected.
	await editor.type(inspector.getByLabel("Capacity"), "50.9");
	await expect.poll(flying).toBe(50);
	await editor.keys("Control+z", "Control+z");
	await expect.poll(() => viewport.field("Capacity")).toBe("100000");

	// After a tenth of a second the system ends by itself and the button offers a start again. The
	// glow may then differ from that of before by less than 0.05.
	await editor.type(inspector.getByLabel("Stop Duration"), "0.1");
	await inspector.getByRole("button", { name: "Start", exact: true }).waitFor();
	await expect.poll(flying).toBe(0);
	await expect.poll(readGlow).toBeCloseTo(before, 1);
	// Without this undo the short duration would be saved, and the reopened project would stop
	// burning before it could be measured.
	await editor.keys("Control+z");

	await inspector.getByRole("switch", { name: "Prevent Auto Start" }).click();
	await editor.save();
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await expect.poll(flying).toBeGreaterThan(100);
	await expect.poll(readGlow).toBeGreaterThan(before + 0.2);
});

test("an effect from a file burns below the mesh on which it falls", async () => {
	await editor.select("New Box");
	await editor.keys("Delete");
	await expect.poll(flying).toBe(0);
	await editor.click("Add", "Box Mesh");
	const browser = new AssetsBrowser(editor);
	await browser.browse("assets");
	await browser.choose("Add", "Node Particle System");
	const file = join(editor.projectFolder, "assets/New Node Particle System Set.npss");
	// The drop below takes the file from the disk, so it has to be there first.
	await expect.poll(() => existsSync(file)).toBe(true);
	await viewport.dropAssets([0, 0, 0], file);
	const effect = row("New Node Particle System Set");
	await expect.poll(() => effect.getAttribute("aria-selected")).toBe("true");
	await expect.poll(flying).toBeGreaterThan(20);
	await editor.screenshot("node particle set");
	// Deleting the effect must put out its particles too, and the undo must bring back a burning
	// one, not just its row in the tree.
	await editor.keys("Delete");
	await expect.poll(flying).toBe(0);
	await editor.keys("Control+z");
	await expect.poll(flying).toBeGreaterThan(20);

	await effect.click();
	await editor.page.getByTestId("inspector").getByRole("button", { name: "Edit..." }).click();
	const graph = await editor.application.window("secondary");
	await graph.sees(/Particle System Set\.npss/);
	await graph.close();
});

test("effects burn in games", { timeout: 300_000 }, async () => {
	editor = await openFixture("every-kind", { trust: true });
	viewport = await Viewport.of(editor);
	await editor.sees("Sphere");
	const browser = new AssetsBrowser(editor);
	await browser.browse("assets");
	await browser.choose("Add", "Node Particle System");
	await browser.cell("New Node Particle System Set.npss").waitFor();
	await editor.drop(row("Sphere").getByText("Sphere"), "assets", join(editor.projectFolder, "assets/New Node Particle System Set.npss"));
	await expect.poll(flying).toBeGreaterThan(20);
	const play = editor.page.getByRole("button", { name: "Play", exact: true });
	await expect.poll(() => play.isEnabled(), { timeout: 60_000 }).toBe(true);
	await play.click();
	// Until the game has a scene the chain ends in undefined, which counts as 0, so polling can
	// begin at once.
	const playing = () => viewport.editor.evaluate(({ layout: { preview } }) => preview.play?.scene?.getActiveParticles() ?? 0);
	await expect.poll(playing, { timeout: 120_000 }).toBeGreaterThan(20);
});
