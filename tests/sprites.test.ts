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
	await expect.poll(() => cells.evaluateAll((all) => all.map((one) => one.getAttribute("title")))).toEqual(["Cell 3", "Cell 5"]);

	await editor.drag(cells.first(), await viewport.place([0, 0, 0]));
	const row = editor.page.getByRole("treeitem", { name: "sprite-0", exact: true });
	await row.waitFor();
	const isRed = async () => {
		const [red, green] = await viewport.color([20, 20, 0]);
		return red > 200 && green < 60;
	};
	await expect.poll(isRed).toBe(true);

	await editor.select("New Sprite Manager Node");
	await editor.click(await viewport.place([20, 20, 0]));
	await expect.poll(() => row.getAttribute("aria-selected")).toBe("true");
	await editor.screenshot("sprite");

	await editor.keys("Control+z");
	await expect.poll(isRed).toBe(false);
	await editor.keys("Control+y");
	await expect.poll(isRed).toBe(true);

	await editor.save();
	editor = await editor.reopen();
	viewport = await Viewport.of(editor);
	await expect.poll(isRed).toBe(true);
});
