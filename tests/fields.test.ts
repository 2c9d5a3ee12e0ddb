/*
 * Checks who gets an undo: the text field with the keyboard or the history of the editor. Keys and
 * the Edit menu have to agree on that, and neither may touch a field that the user has left. The
 * last test covers the search of the inspector. All tests use one window with an empty project, so
 * texts left in its search boxes would carry over to the next test.
 */
import { beforeAll, beforeEach, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;

beforeAll(async () => {
	editor = await openFixture("empty");
	viewport = await Viewport.of(editor);
});

beforeEach(() => viewport.reset());

// Has to come first, because it needs a history without any edit.
test("where nothing was done yet, an undo still takes back what is typed, and is grey for everybody else", async () => {
	const { page } = editor;
	const undo = page.getByRole("menuitem", { name: "Undo" });
	const search = page.getByLabel("Search assets");
	await search.click();
	await page.keyboard.type("w");
	await editor.keys("Control+Z");
	await expect.poll(() => search.inputValue()).toBe("");
	await page.keyboard.type("w");
	await editor.click("Edit", undo);
	await expect.poll(() => search.inputValue()).toBe("");
	// Takes the keyboard away from the search box, so the menu now stands for the history of the
	// editor, which is still empty.
	await page.getByTestId("preview").locator("canvas").first().click();
	await editor.click("Edit");
	// Both conditions have to hold for the same element: the entry is Undo, and it is disabled.
	await undo.and(page.locator("[aria-disabled=true]")).waitFor();
	await editor.keys("Escape");
});

test("a number is dragged in the inspector; the keys take the edit back and bring it again", async () => {
	const { page } = editor;
	await editor.click("Add", "Box Mesh");
	const field = page.getByLabel("Position x", { exact: true });
	const box = (await field.boundingBox())!;
	const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
	// One pixel is one unit here, so 150 pixels to the right lead from 0 to 150.
	await editor.drag({ x, y }, { x: x + 150, y });
	await expect.poll(() => field.inputValue()).toBe("150.00");
	// Both shortcuts for redo are tried. Each round ends with the value redone, which is where the
	// next one starts.
	for (const redo of ["Control+Y", "Control+Shift+Z"]) {
		await editor.keys("Control+Z");
		await expect.poll(() => field.inputValue()).toBe("0");
		await editor.keys(redo);
		await expect.poll(() => field.inputValue()).toBe("150");
	}

	// Browsers take back what was typed last, whatever has the keyboard by now.
	await editor.type(field, "4");
	await editor.click("Edit", "Preferences...");
	const dialog = page.getByRole("dialog");
	await dialog.waitFor();
	await editor.keys("Control+Z");
	// Read once without polling, since nothing is supposed to change.
	expect(await field.inputValue()).toBe("4");
	await editor.click(dialog.getByRole("button", { name: "Close" }));
});

test("an undo in a field leaves what was typed in another one, and a menu pastes texts", async () => {
	const { page } = editor;
	await editor.click("Add", "Box Mesh");
	const field = page.getByLabel("Position x", { exact: true });
	const search = page.getByLabel("Search assets");
	await editor.type(field, "4");
	await search.click();
	// The search box has the keyboard but nothing to take back. Neither the keys nor the menu may
	// reach for the 4 in the other field instead.
	await editor.keys("Control+Z");
	await editor.click("Edit", "Undo");
	expect(await field.inputValue()).toBe("4");

	// Typed without another click, so the keyboard has to be back in the search box after the menu
	// was used.
	await page.keyboard.type("wood");
	await search.selectText();
	await editor.click("Edit", "Copy");
	await page.getByLabel("Search folders").click();
	await editor.click("Edit", "Paste");
	await expect.poll(() => page.getByLabel("Search folders").inputValue()).toBe("wood");
	await search.click();
	// More undos than the search box needs. The surplus must not take back the text pasted into
	// the other box.
	await editor.keys("Control+Z", "Control+Z", "Control+Z");
	expect(await page.getByLabel("Search folders").inputValue()).toBe("wood");
	// Both boxes are emptied for the test that follows in the same window.
	await page.getByLabel("Search folders").fill("");
	await search.fill("");
});

test("the search box of the inspector leaves the properties that it finds", async () => {
	await editor.click("Add", "Box Mesh");
	const inspector = editor.page.getByTestId("inspector");
	const position = inspector.getByLabel("Position x", { exact: true });
	const scaling = inspector.getByLabel("Scaling x", { exact: true });
	await position.waitFor();
	await inspector.getByLabel("Search properties").fill("posi");
	await expect.poll(() => scaling.count()).toBe(0);
	expect(await position.count()).toBe(1);
	// Of the sections, those in which something was found.
	const sections = () => inspector.locator("section").filter({ visible: true }).getByRole("button", { expanded: true }).allInnerTexts();
	// Only open and visible sections are listed, so this also shows that the others are hidden or
	// closed.
	expect(await sections()).toEqual(["Transforms"]);
	await inspector.getByLabel("Search properties").fill("meta");
	await expect.poll(sections).toEqual(["Metadata"]);
	await inspector.getByRole("button", { name: "Add" }).waitFor();
	const nothing = inspector.getByText("No property matches the search.");
	expect(await nothing.isVisible()).toBe(false);
	await inspector.getByLabel("Search properties").fill("wings");
	await nothing.waitFor();
	// An empty search has to bring back the properties that were filtered out.
	await inspector.getByLabel("Search properties").fill("");
	await scaling.waitFor();
});
