/*
 * Drives single editor panels in a real page, with the mouse and keyboard where possible, and
 * reads back what the page shows. Each test calls show or a similar export of panels.page.tsx to
 * put up its part, then works on it through the locators. One page serves all tests, so animation
 * groups and other objects of the scene outlive the test that made them, and some expected lists
 * rely on earlier tests having run in this order.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../tests/support/test-page.ts";

let parts: TestPage<typeof import("./panels.page.tsx")>;

beforeAll(async () => {
	parts = await openTestPage("src/editor/panels.page.tsx");
});
afterAll(() => parts.close());

const option = (name: string) => parts.page.getByRole("option", { name, exact: true });
const options = () => parts.page.getByRole("option").allTextContents();

test("a tile that is added after others were dragged is listed and selected", async () => {
	const { mouse } = parts.page;
	await parts.call("show", "tiles");
	// Both places are measured before the drag, because the rows change places during it.
	const [from, to] = [(await option("Grass").boundingBox())!, (await option("Stone").boundingBox())!];
	await mouse.move(from.x + 40, from.y + 5);
	await mouse.down();
	await mouse.move(to.x + 40, to.y + to.height, { steps: 5 });
	// Polled with the button still down: the list is already reordered during the drag, not just
	// after the drop.
	await expect.poll(options).toEqual(["Stone", "Grass"]);
	await mouse.up();
	await parts.page.getByRole("button", { name: "Add" }).click();
	// The new tile comes last in the dragged order, so adding it must not bring back the order
	// from before the drag.
	await expect.poll(options).toEqual(["Stone", "Grass", "Tile 3"]);
	expect(await option("Tile 3").getAttribute("aria-selected")).toBe("true");
});

test("the menu of an animation group that isn't selected means that one", async () => {
	for (const name of ["Walk", "Run", "Jump"]) {
		await parts.call("addGroup", name);
	}
	await parts.call("show", "groups");
	// Walk is selected and Run is clicked with the right button. If the menu acted on the
	// selection, Walk would go and Run would stay.
	await option("Walk").click();
	await option("Run").click({ button: "right" });
	await parts.page.getByRole("menuitem", { name: "Remove" }).click();
	await expect.poll(options).toEqual(["Walk", "Jump"]);
});

test("animation groups that a search hides aren't removed with those that it finds", async () => {
	// Idle is added between the two others, so a range over the unfiltered list would include it.
	for (const name of ["Attack 1", "Idle", "Attack 2"]) {
		await parts.call("addGroup", name);
	}
	await parts.call("show", "groups");
	const search = parts.page.getByLabel("Search animation groups");
	await search.fill("attack");
	await option("Attack 1").click();
	// Shift extends the selection from Attack 1 to Attack 2, which are neighbours while the search
	// hides Idle.
	await option("Attack 2").click({ modifiers: ["Shift"] });
	await parts.page.getByRole("button", { name: "Remove selected groups" }).click();
	await expect.poll(options).toEqual([]);
	await search.fill("");
	// Walk and Jump are left over from the previous test, which removed Run.
	await expect.poll(options).toEqual(["Walk", "Jump", "Idle"]);
});

test("a film's track offers the animation groups that are there when its list opens", async () => {
	await parts.call("show", "tracks");
	const list = parts.page.getByLabel("Animation Group");
	// The controls must be drawn before Swim is added. Otherwise a list that was read just once,
	// while drawing, would pass as well.
	await list.waitFor();
	await parts.call("addGroup", "Swim");
	await list.click();
	await expect.poll(options).toContain("Swim");
	await parts.page.keyboard.press("Escape");
});

test("the icon of a film's track drags its object, and not what is selected", async () => {
	await parts.call("show", "tracks");
	const icon = parts.page.getByRole("img", { name: "Box" });
	await icon.evaluate((icon) => icon.dispatchEvent(new DragEvent("dragstart", { dataTransfer: new DataTransfer(), bubbles: true })));
	// makeTracks has selected Ball, so Box can only come from the drag itself.
	expect(await parts.call("listSelected")).toEqual(["Box"]); // which is what drops take
});

test("text that is selected in the console stays in its place while lines come, and all of it is copied", async () => {
	const { page } = parts;
	await parts.call("show", "console");
	// Twenty lines are more than the console's box of 150 pixels can show, so it has to scroll.
	for (let number = 1; number <= 20; number++) {
		await parts.call("log", `line ${number}`);
	}
	const placeOf = async (line: string) => (await page.getByText(line, { exact: true }).boundingBox())!;
	const [first, last] = [await placeOf("line 18"), await placeOf("line 19")];
	await page.mouse.move(first.x + 13, first.y + 5);
	await page.mouse.down();
	await page.mouse.move(last.x + 200, last.y + 5, { steps: 5 });
	await page.mouse.up();
	await parts.call("log", "line 21");
	expect(await placeOf("line 18")).toEqual(first);

	await page.evaluate(() => {
		navigator.clipboard.writeText = async (text) => void (document.title = text);
	});
	await page.mouse.click(last.x + 20, last.y + 5, { button: "right" });
	await page.getByRole("menuitem", { name: "Copy" }).click();
	await expect.poll(() => page.title()).toBe("line 18 line 19");
	await page.mouse.move(last.x, 400);
	await expect.poll(async () => (await placeOf("line 18")).y).toBeLessThan(first.y);
});

test("a script that has an animation group can do without one again", async () => {
	await parts.call("addGroup", "Open");
	await parts.call("show", "script");
	const list = parts.page.getByRole("button", { name: "opening" });
	// The order matters: None has something to take away only after Open was chosen.
	for (const name of ["Open", "None"]) {
		await list.click();
		await option(name).click();
		await expect.poll(() => list.textContent()).toBe(name);
	}
});

// The scene counts centimetres. The model has no parent, so its step is 1; the wheel's parent is
// scaled by 100, so 0.01 in its own field moves it by 0.01 × 100 = 1 in the scene.
test.each([
	["place of a model", "1"],
	["place of its wheel", "0.01"],
] as const)("an arrow key changes the %s by a centimetre", async (name, step) => {
	await parts.call("show", name);
	const field = parts.page.getByLabel("Position x");
	await field.press("ArrowUp");
	expect(await field.inputValue()).toBe(step);
});

test("who makes a video reads before what it will lack, since it is switched off in the viewport", async () => {
	await parts.call("openFilmDialog");
	const warning = parts.page.getByRole("alert").filter({ hasText: "switched off" });
	// Captions is the name of the disabled fullscreen interface that openFilmDialog creates.
	expect(await warning.getByRole("listitem").allTextContents()).toEqual(["Lights", "Shadows", "Captions"]);
	await parts.page.getByRole("button", { name: "Cancel" }).click();
});

test("the inspector of a sound shows the code that plays it in a game", async () => {
	await parts.call("show", "sound");
	// Takes the text from the function's name to the end of the panel, so the code has to be the
	// last thing shown there.
	const [code] = /getPlacedSound.*$/.exec((await parts.page.getByRole("main").textContent())!)!;
	await parts.call("runInScript", code); // or this throws
});

test("materials of the library stand apart from the usual ones", async () => {
	await parts.call("show", "material slot");
	await parts.page.getByRole("button", { name: "Create Material" }).click();
	await parts.page.getByRole("menuitem", { name: "Materials Library" }).waitFor();
	expect(await parts.page.getByRole("menu").getByRole("separator").count()).toBe(1);
	await parts.page.keyboard.press("Escape");
});

test("what is said of several selected objects isn't said of a file", async () => {
	const text = () => parts.page.getByRole("main").textContent();
	await parts.call("show", "notice for an object");
	await expect.poll(text).toBe("2 selected. Fields and gizmo change only Box.");
	await parts.call("show", "notice for a file");
	// The same two objects are still selected here; only the inspected object differs.
	await expect.poll(text).toBe("");
});

test.each([
	["file", false],
	["asset of the marketplace", false],
	["box", true],
] as const)("after a click into the inspector of a %s, keys mean what is selected in the scene: %s", async (name, meanScene) => {
	await parts.call("show", "inspector");
	await parts.call("inspect", name);
	// A spot in the corner, so that the click lands on the panel rather than on one of its fields.
	await parts.page.getByTestId("inspector").click({ position: { x: 2, y: 2 } });
	expect(await parts.page.evaluate(() => document.documentElement.hasAttribute("data-keys-mean-scene"))).toBe(meanScene);
});

test("a picture that is dropped on a row of a menu's outline moves no control", async () => {
	await parts.call("show", "menu");
	const drop = (type: string) =>
		parts.page.getByRole("treeitem", { name: "Column" }).evaluate((row, type) => {
			const label = row.querySelector("[draggable=true]")!;
			const { top, height } = label.getBoundingClientRect();
			const dataTransfer = new DataTransfer();
			// Both drops carry the same data at the same spot and differ only in type, so the type
			// alone decides whether something moves.
			dataTransfer.setData(type, "[]");
			label.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, clientY: top + height / 2 }));
		}, type);
	await drop("assets");
	expect(await parts.call("isTitleMoved")).toBe(false);
	// The second drop proves that the first one hit a row that does accept controls.
	await drop("gui/control");
	expect(await parts.call("isTitleMoved")).toBe(true);
});
