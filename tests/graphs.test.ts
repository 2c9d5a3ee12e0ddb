/*
 * Edits node graphs in windows of their own: a material that is changed, saved and undone, and a
 * particle effect that is played. The setup writes the material into the project, and each test
 * opens its file from the assets browser with a double click. Results are read from the blocks and
 * wires on the page and, for the material, from the saved file. Both tests look for a "secondary"
 * window, so the first one closes its own before it ends.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { NodeMaterial, NullEngine, type PlainRecord, Scene } from "korvale";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let browser: AssetsBrowser;

beforeAll(async () => {
	editor = await openFixture("empty");
	browser = new AssetsBrowser(editor);
	await browser.cell("assets").waitFor();
	// A NullEngine draws nothing, so the material can be built here without a browser or graphics
	// card.
	const material = new NodeMaterial("Wall", new Scene(new NullEngine()));
	material.setToDefault();
	writeFileSync(join(editor.projectFolder, "assets/wall.material"), JSON.stringify(material.serialize()));
	await browser.browse("assets");
}, 120_000);

async function open(file: string): Promise<TestWindow> {
	await browser.cell(file).dblclick();
	const window = await editor.application.window("secondary");
	// The window opens before its graph is there, so callers get it only when a first block can be
	// seen.
	await window.page.locator(".react-flow__node").first().waitFor();
	return window;
}

const plug = ({ page }: TestWindow, block: string, name: string) =>
	page.locator(".react-flow__node").filter({ hasText: block }).locator(`[data-handleid="${name}"]`);

test("the graph of a material gets a block, a wire and a value, and is saved", async () => {
	const window = await open("wall.material");
	const blocks = window.page.locator(".react-flow__node");
	expect(await blocks.count()).toBe(3);
	const before = editor.readJson<PlainRecord>("assets/wall.material");
	await window.tells("Material saved", () => window.click("Save"));
	// Saving a graph that nobody has changed must not alter its content.
	expect(editor.readJson("assets/wall.material")).toEqual(before);

	await window.type("Search blocks", "fract");
	await window.type("Search blocks", "multiply");
	await window.click("Multiply");
	await expect.poll(() => blocks.count()).toBe(4);
	await window.page.getByLabel("Name", { exact: true }).waitFor();
	await window.keys("Control+l");
	// The view then shows all of them.
	const nextFrame = () => window.page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 100))));
	await nextFrame();
	let positions = "";
	const isStill = async () => {
		await nextFrame();
		const now = JSON.stringify(await blocks.evaluateAll((all) => all.map((block) => block.getBoundingClientRect())));
		// The left side is read before the assignment, so this compares the old positions with the
		// new ones and stores the new ones. The first call compares with "" and is false; at least
		// two measurements are needed.
		return positions === (positions = now);
	};
	// A wire is dragged between points on the screen and would miss a block that is still moving.
	await expect.poll(isStill).toBe(true);
	await window.drag(plug(window, "Color", "output"), plug(window, "Multiply", "left"));
	await window.drag(plug(window, "Multiply", "output"), plug(window, "Light", "color"));
	// The graph starts with 2 wires. Two are drawn, but the one into the colour of Light replaces
	// the wire that was there: 2 + 2 - 1 = 3.
	await expect.poll(() => window.page.locator(".react-flow__edge").count()).toBe(3);
	await window.screenshot("graph-material");
	await window.keys("Control+s");
	await expect.poll(() => editor.readJson<PlainRecord>("assets/wall.material")["blocks"].length).toBe(4);
	await blocks.filter({ hasText: "Fract" }).waitFor({ state: "detached" });
	// Another window writes the file, too. What was done in this one can still be undone.
	const saved = editor.readJson<PlainRecord>("assets/wall.material");
	// Only a name differs from what this window saved, so the new name on a block proves that the
	// file was read again.
	saved["blocks"].find(({ customType }: PlainRecord) => customType === "KORVALE.FragmentOutputBlock").name = "Result";
	writeFileSync(join(editor.projectFolder, "assets/wall.material"), JSON.stringify(saved));
	await blocks.filter({ hasText: "Result" }).waitFor();
	await window.page.locator(".react-flow__edge").first().click();
	await window.keys("Delete");
	await expect.poll(() => window.page.locator(".react-flow__edge").count()).toBe(2);
	// These lead back beyond the save and the reload: Multiply is gone, and 3 blocks are left.
	await window.keys("Control+z", "Control+z", "Control+z", "Control+z", "Control+z");
	await expect.poll(() => blocks.count()).toBe(3);

	// Of several selected blocks, a click chooses one.
	const { x, y, width, height } = (await window.page.locator(".react-flow__pane").boundingBox())!;
	// A drag that starts on the empty pane draws a selection around all blocks. It keeps off the
	// edges, with more room at the bottom.
	await window.drag({ x: x + 10, y: y + 10 }, { x: x + width - 10, y: y + height - 120 });
	await window.sees("3 blocks");
	await blocks.filter({ hasText: "Light" }).click();
	const chosen = () => window.page.getByLabel("Name", { exact: true }).inputValue();
	await expect.poll(chosen).toBe("Light");
	// Its wires stay below the other blocks, which could no longer be clicked there.
	const heights = await window.page
		.locator(".react-flow__edges svg")
		.evaluateAll((all) => all.map((wire) => getComputedStyle(wire).zIndex));
	expect(heights).toEqual(["0", "0"]);
	// A hand that slips by four pixels does the same, and moves nothing.
	const color = blocks.filter({ hasText: /^Color/ });
	const place = (await color.boundingBox())!;
	const middle = place.x + place.width / 2;
	await window.drag({ x: middle, y: place.y + 8 }, { x: middle, y: place.y + 12 });
	await expect.poll(chosen).toBe("Color");
	// The exact place is compared, so even a shift by a pixel would count as a move.
	expect(await color.boundingBox()).toEqual(place);
	// The undone graph differs from the file, which is why the window asks before it closes.
	await window.page.getByRole("button", { name: "Close" }).click();
	await window.click("Don't Save");
	await expect.poll(() => editor.application.pages("secondary").length).toBe(0);
});

test("the graph of an effect plays until it ends, and once more", async () => {
	await browser.choose("Add", "Node Particle System");
	const window = await open("New Node Particle System Set.npss");
	// Gives the effect time to show something in the picture.
	await new Promise((resolve) => setTimeout(resolve, 3000));
	await window.screenshot("graph-effect");
	await window.tells("Particle System saved", () => window.click("Save"));
	await window.type("Search blocks", "number");
	await window.click("Number");
	await window.type(window.page.getByLabel("Value", { exact: true }), "0.5");
	// With 0.5 as its stop duration, the effect ends by itself after half a second.
	await window.drag(plug(window, "Number", "output"), plug(window, "Particle System", "stopDuration"));
	// The button says Play again only when the effect has ended, which is what the first half of
	// this test is about.
	await window.page.getByRole("button", { name: "Play", exact: true }).waitFor();
	// It plays for half a second: the page itself must look out for that, and before the click.
	const plays = window.page.waitForFunction(() =>
		[...document.querySelectorAll("button")].some(({ textContent }) => textContent === "Stop"),
	);
	await window.click("Play");
	// Awaited after the click, though the watch began before it; a watch started now could miss
	// the short time in which the button says Stop.
	await plays;
});
