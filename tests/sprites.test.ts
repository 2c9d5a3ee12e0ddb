/*
 * Drives one editor window through sprite sheets, atlases and tile maps, and judges the result by
 * pixel colours in the viewport, by fields of the inspector and by rows of the tree. The tests
 * share the window and its project and run in order: the second moves the sprite that the first
 * has saved, and the third turns the same sprite manager to an atlas. The fourth removes that
 * manager, if there is one, before it begins. Whoever reopens the editor must replace both shared
 * variables, since a viewport belongs to one window.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
	// Four cells and four below; only the fourth and the sixth have something in them.
	const cell = (color: string) =>
		sharp({ create: { width: 64, height: 64, channels: 4, background: color } })
			.png()
			.toBuffer();
	// Cells of 64 pixels make four columns and two rows. Counted from zero, the red one at 192, 0
	// is cell 3, and the green one at 64, 64 is 4 + 1 = 5.
	await sharp({ create: { width: 256, height: 128, channels: 4, background: "#00000000" } })
		.composite([
			{ input: await cell("#ff0000"), left: 192, top: 0 },
			{ input: await cell("#00ff00"), left: 64, top: 64 },
		])
		.png()
		.toFile(join(editor.projectFolder, "assets", "birds.png"));
});

afterEach(async ({ task }) => {
	if (task.result?.state === "fail") {
		await editor.screenshot(task.name);
	}
});

test("a cell dragged out of its sheet stands in the viewport, is clicked on, undone, saved and found again", async () => {
	await editor.click("Add", "Sprite Manager");
	const slot = editor.page.getByRole("group", { name: "Texture", exact: true });
	await editor.drop(slot, "assets", join(editor.projectFolder, "assets", "birds.png"));
	const cells = editor.page.getByRole("img", { name: /^Cell / });
	// Of the eight cells only the two with something in them are offered, under their numbers in
	// the whole sheet.
	await expect.poll(() => cells.evaluateAll((all) => all.map((one) => one.getAttribute("title")))).toEqual(["Cell 3", "Cell 5"]);
	const places = await viewport.editor.evaluate(async ({ layout }) => {
		const field = () => document.querySelector('[data-testid="inspector"] [aria-label="Capacity"]')!.getBoundingClientRect().top;
		// A set keeps equal positions once, so a single entry at the end means that the field
		// stood still before, during and after the rebuild. Even one frame with a shifted panel
		// adds a second entry.
		const places = new Set([field()]);
		layout.inspector.refresh();
		for (let frame = 0; frame < 10; frame++) {
			await new Promise(requestAnimationFrame);
			places.add(field());
		}
		return [...places];
	});
	expect(places, "where the field below is while the panel is built anew").toHaveLength(1);

	await editor.drag(cells.first(), await viewport.toPage([0, 0, 0]));
	const row = editor.page.getByRole("treeitem", { name: "sprite-0", exact: true });
	await row.waitFor();
	const isRed = async () => {
		// The sprite is 100 wide and high around the origin and so reaches 50 to each side; 20, 20
		// lies well within it. The limits leave some room for a colour that is not quite pure.
		const [red, green] = await viewport.color([20, 20, 0]);
		return red > 200 && green < 60;
	};
	await expect.poll(isRed).toBe(true);

	// Takes the selection away from the sprite, so that its row can only become selected through
	// the click in the viewport.
	await editor.select("New Sprite Manager Node");
	await editor.click(await viewport.toPage([20, 20, 0]));
	await expect.poll(() => row.getAttribute("aria-selected")).toBe("true");
	await editor.screenshot("sprite");

	await editor.keys("Delete");
	await expect.poll(isRed).toBe(false);
	await editor.keys("Control+z");
	await expect.poll(isRed).toBe(true);

	// Sprites that are dropped between two edits stay when these are undone.
	await row.click();
	await editor.type("position x", "300");
	await editor.select("New Sprite Manager Node");
	await editor.type("Capacity", "5000");
	await editor.drag(cells.last(), await viewport.toPage([0, 0, 0]));
	const second = editor.page.getByRole("treeitem", { name: "sprite-1", exact: true });
	await second.waitFor();
	// The drop came last, yet the first undo takes the Capacity from 5000 back to 1000 and the
	// second the position from 300 to 0. The click on the second sprite's row below then proves
	// that it is still there.
	await editor.keys("Control+z");
	await expect.poll(() => viewport.field("Capacity")).toBe("1000");
	await editor.keys("Control+z");
	await row.click();
	await expect.poll(() => viewport.field("position x")).toBe("0");
	await second.click();
	// Both sprites stand at the origin, so the green one has to go before the red can be seen for
	// certain.
	await editor.keys("Delete");
	await expect.poll(isRed).toBe(true);

	await editor.save();
	// The old window is gone after this. The variables are shared, so the later tests and the
	// screenshot hook get the new one.
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await expect.poll(isRed).toBe(true);
});

test("a sprite greys under the pointer, and the gizmo moves, sizes and turns it", async () => {
	const field = async (name: string) => Number(await viewport.field(name));
	const sprite = await viewport.toPage([20, 20, 0]);
	const red = async () => (await viewport.color([20, 20, 0]))[0];
	await editor.page.mouse.move(sprite.x, sprite.y);
	await expect.poll(red).toBeLessThan(200);
	// 130 pixels further up the pointer has left the sprite, and its full red must return.
	await editor.page.mouse.move(sprite.x, sprite.y - 130);
	await expect.poll(red).toBe(255);
	await editor.click(sprite);

	await editor.click(editor.page.getByRole("radio", { name: "Toggle position gizmo" }));
	await viewport.drawn();
	const arm = (await viewport.handle("xGizmo")).center;
	await viewport.drag(arm, [arm[0] + 60, arm[1], arm[2]]);
	await expect.poll(() => field("position x")).toBeCloseTo(60, 0);
	// Back to the origin, which the scaling below relies on: it multiplies the handle's
	// coordinates, and that stretches the distance from the sprite only if the sprite stands at
	// zero.
	await editor.keys("Control+z");
	await expect.poll(() => field("position x")).toBe(0);

	const toolbar = (kind: string) => editor.click(editor.page.getByRole("radio", { name: `Toggle ${kind} gizmo` }));
	await toolbar("scaling");
	await viewport.drawn();
	const block = (await viewport.handle("xGizmo")).center;
	await viewport.drag(block, [block[0] * 1.5, block[1] * 1.5, block[2] * 1.5]);
	// Half as far out again makes 150 of a width of 100. A precision of -1 allows a difference of
	// less than 5, as a drag by whole pixels is not exact.
	await expect.poll(() => field("Size width")).toBeCloseTo(150, -1);
	expect(await field("Size height")).toBe(100);

	await toolbar("rotation");
	await viewport.drawn();
	// An axis takes 15 % of the view's height, and so does the radius of the ring.
	const radius = 0.15 * (await viewport.editor.evaluate(({ layout: { preview } }) => preview.canvas!.clientHeight));
	const middle = await viewport.toPage([0, 0, 0]);
	// From the ring's right to its top, as y grows downwards on the page: a quarter turn, hence
	// about 90 degrees. In a view 600 pixels high the radius is 90.
	await editor.drag({ x: middle.x + radius, y: middle.y }, { x: middle.x, y: middle.y - radius });
	await editor.screenshot("sprite gizmo");
	await expect.poll(() => field("Angle")).toBeCloseTo(90, -1);
	// One undo for the angle and one for the width.
	await editor.keys("Control+z", "Control+z");
	await expect.poll(() => field("Size width")).toBe(100);
});

test("frames of an atlas become sprites with animations, which come back when another sheet is undone", { timeout: 180_000 }, async () => {
	const { page } = editor;
	const inspector = page.getByTestId("inspector");
	const row = (name: string) => page.getByRole("treeitem", { name, exact: true });
	// The source size differs from the 64 by 64 pixels cut out of the sheet, so a width of 120
	// shows that the sprite takes its size from the source.
	const frame = (filename: string, x: number, y: number) => ({ filename, frame: { x, y, w: 64, h: 64 }, sourceSize: { w: 120, h: 60 } });
	const atlas = { frames: [frame("crow", 192, 0), frame("owl", 64, 64)], meta: { image: "birds.png" } };
	writeFileSync(join(editor.projectFolder, "assets", "birds.json"), JSON.stringify(atlas));

	await editor.select("New Sprite Manager Node");
	await editor.click("Packed");
	await editor.drop(page.getByText("No Atlas JSON file assigned yet."), "assets", join(editor.projectFolder, "assets", "birds.json"));
	await editor.drag(page.getByRole("img", { name: "crow" }), await viewport.toPage([0, 0, 0]));
	await row("sprite-0").click();
	await expect.poll(() => viewport.field("Size width")).toBe("120");
	await editor.type(inspector.getByLabel("Size width"), "30");
	// The typed 30 makes the reset visible; without it the width would be 120 anyway.
	await editor.click("Reset to source size");
	await expect.poll(() => viewport.field("Size width")).toBe("120");

	// Within a sprite of 120 by 60, which reaches 60 to the side and 30 up. Green means the owl,
	// frame 1; the crow, frame 0, is red.
	const isGreen = async () => (await viewport.color([30, 15, 0]))[1] > 200;
	expect(await isGreen()).toBe(false);
	await inspector.getByRole("button", { name: "Add", exact: true }).click();
	const name = inspector.locator("section", { hasText: "Sprite Animations" }).getByLabel("Name", { exact: true });
	await editor.type(name, "Flap");
	await editor.type("From Frame", "1");
	await editor.click(inspector.getByRole("button", { name: "Play", exact: true }));
	await expect.poll(isGreen).toBe(true);
	// The animation keeps playing while its range changes: from 0 to 0 only the crow is left.
	// Afterwards the end is raised before the start, so that the range never starts behind its
	// end.
	await editor.type("From Frame", "0");
	await editor.type("To Frame", "0");
	await expect.poll(isGreen).toBe(false);
	await editor.type("To Frame", "1");
	await editor.type("From Frame", "1");
	await expect.poll(isGreen).toBe(true);
	// Trying out is no edit: a save finds the frame from before, and so does whoever stops it.
	await editor.saveWithGame();
	await editor.click(inspector.getByRole("button", { name: "Play", exact: true }));
	await expect.poll(isGreen).toBe(true);
	await editor.click(inspector.getByRole("button", { name: "Stop", exact: true }));
	await expect.poll(isGreen).toBe(false);
	await inspector.getByRole("button", { name: "Add", exact: true }).click();
	const animation = (text: string) => inspector.getByRole("option", { name: text, exact: true });
	await animation("Animation 2").waitFor();
	// Removes the animation just added and leaves Flap, which the last step looks for.
	await inspector.getByRole("button", { name: "Remove", exact: true }).click();
	await expect.poll(() => animation("Animation 2").count()).toBe(0);
	await editor.screenshot("sprite animations");

	await editor.select("New Sprite Manager Node");
	await editor.click("Unpacked");
	await editor.drop(page.getByRole("group", { name: "Texture", exact: true }), "assets", join(editor.projectFolder, "assets", "birds.png"));
	// Another sheet takes the sprites made from the old one with it. The undo has to bring back
	// the sprite together with its animation.
	await expect.poll(() => row("sprite-0").count()).toBe(0);
	await editor.keys("Control+z");
	await row("sprite-0").click();
	await animation("Flap").waitFor();
});

test("tiles of an atlas are laid out on a stage, one over the other, undone step by step, and found again", {
	timeout: 180_000,
}, async () => {
	const birds = editor.page.getByRole("treeitem", { name: "New Sprite Manager Node", exact: true });
	// A manager left by the tests before would keep its sprites in the view, where the colours are
	// read. The count lets this test run alone as well.
	if ((await birds.count()) > 0) {
		await birds.click();
		await editor.keys("Delete");
	}
	const assets = join(editor.projectFolder, "assets");
	await sharp({ create: { width: 16, height: 8, channels: 4, background: "#ff0000" } })
		.composite([{ input: { create: { width: 8, height: 8, channels: 4, background: "#00ff00" } }, left: 8, top: 0 }])
		.png()
		.toFile(join(assets, "tiles.png"));
	// Here the frames are an object with names as keys, whereas the atlas of the test before has a
	// list.
	const frame = (x: number) => ({ frame: { x, y: 0, w: 8, h: 8 } });
	writeFileSync(join(assets, "tiles.json"), JSON.stringify({ frames: { red: frame(0), green: frame(8) }, meta: { image: "tiles.png" } }));

	const inspector = editor.page.getByTestId("inspector");
	// Where several fields share a label, the last one is meant.
	const set = (label: string, value: number) => editor.type(inspector.getByLabel(label, { exact: true }).last(), String(value));
	const colorAt = async (x: number, y: number) => {
		const [red, green] = await viewport.color([x, y, 0]);
		return red > 200 && green < 60 ? "red" : green > 200 && red < 60 ? "green" : "none";
	};
	const sees = (x: number, y: number, color: string) => expect.poll(() => colorAt(x, y), { message: `at ${x}, ${y}` }).toBe(color);

	await editor.click("Add", "Sprite Map Node");
	await editor.drop(editor.page.getByText("No Atlas JSON file assigned yet."), "assets", join(assets, "tiles.json"));
	await editor.sees("Sprite Map Options");
	await set("Stage Size x", 2);
	await set("Stage Size y", 5);
	await set("Output Size x", 200);
	// Two by five tiles on 200 by 500 make tiles of 100 by 100 around the origin. The left column
	// has its middle at x -50, and the rows lie at y 200, 100, 0, -100 and -200.
	await set("Output Size y", 500);
	await sees(-50, 200, "green");
	await sees(50, 200, "none");
	// Tile positions count downwards from the top, so 1 is the second row, at y 100.
	await set("Position y", 1);
	await sees(-50, 100, "green");
	await sees(-50, 200, "none");

	await inspector.getByRole("button", { name: "Add", exact: true }).last().click();
	const row = (name: string) => inspector.getByRole("option", { name, exact: true });
	await row("Tile 2").waitFor();
	await inspector.getByLabel("Tile", { exact: true }).click();
	await editor.page.getByRole("option", { name: "red", exact: true }).click();
	// The new tile starts in the top row, and four repeats below it reach the fifth, at y -200. On
	// the way it covers the first tile at y 100, which turns from green to red.
	await set("Repeat Count y", 4);
	await sees(-50, 100, "red");
	await sees(-50, -200, "red");
	await editor.screenshot("sprite map");

	const first = (await row("Default").boundingBox())!;
	// Dropped on the upper edge of the first row, the tile moves before Default. Later tiles lie
	// over earlier ones, so the green one is on top now.
	await editor.drag(row("Tile 2"), { x: first.x + 50, y: first.y });
	await sees(-50, 100, "green");
	await editor.keys("Control+z");
	await sees(-50, 100, "red");
	// The next value would reach another tile otherwise.
	await expect.poll(() => row("Tile 2").getAttribute("aria-selected")).toBe("true");
	// Nor does Delete mean the whole map now.
	await editor.keys("Delete");
	await row("Tile 2").waitFor({ state: "detached" });
	await editor.keys("Control+z");
	await row("Tile 2").waitFor();
	// After the deletion this takes back the repeats. The second row is free again and shows the
	// green tile, as the check after reopening expects.
	await editor.keys("Control+z");
	await sees(-50, -200, "none");

	// Selects something else first, so that only the click on the tile can select the map's node.
	await editor.click("Scene");
	await editor.click(await viewport.toPage([-50, 100, 0]));
	const node = editor.page.getByRole("treeitem", { name: "New Sprite Map Node", exact: true });
	await expect.poll(() => node.getAttribute("aria-selected")).toBe("true");

	await editor.save();
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await sees(-50, 100, "green");
});
