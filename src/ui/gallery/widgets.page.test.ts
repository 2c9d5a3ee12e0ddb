/*
 * Drives the gallery in a browser page with mouse and keys and checks what the widgets do. All
 * tests share one page, opened before the first and closed after the last, so later tests meet
 * what earlier ones leave, such as the order of the list. Answers to questions are fetched with
 * takeAnswers, which also removes them, and leftovers are dropped before each test. That doesn't
 * close open layers, so a test that leaves one open can block the next.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";

/**
 * A type only: the names given to call are checked against the page's exports without loading the
 * page module into the test process.
 */
type Gallery = typeof import("./gallery.page.tsx");

let gallery: TestPage<Gallery>;

beforeAll(async () => {
	// Some tests press at fixed points or at distances in pixels, so the size of the page is fixed
	// too.
	gallery = await openTestPage<Gallery>("src/ui/gallery/gallery.page.tsx", { width: 1600, height: 1000 });
	await gallery.call("showGallery");
	// React draws after showGallery has returned, so the first test could otherwise start on an
	// empty page.
	await button("Alert").waitFor();
});
beforeEach(() => gallery.call("takeAnswers"));
afterAll(() => gallery.close());

/**
 * Without exact, a name also matches as part of a longer one, and Save would find Don't Save as
 * well.
 */
const button = (name: string) => gallery.page.getByRole("button", { name, exact: true });
/**
 * Questions and the free dialog have the role alertdialog. The palette has the role dialog and is
 * looked up separately.
 */
const dialog = (name: string) => gallery.page.getByRole("alertdialog", { name });
/**
 * A section with a label counts as a region, so this finds a Sample by its title.
 */
const sample = (name: string) => gallery.page.getByRole("region", { name });
/**
 * Every call takes the answers away. A poll sees an empty list until an answer comes and then gets
 * it once, so two answers that arrive between different calls are never seen together. The tests
 * therefore wait for one answer before they cause the next.
 */
const answers = () => gallery.call("takeAnswers");
/**
 * Reads what is there at this moment without waiting, so callers poll. The text of an entry with
 * an icon begins with the space after the icon, as in " Copy", hence the trim.
 */
const menuItems = async () => (await gallery.page.getByRole("menuitem").allTextContents()).map((text) => text.trim());
/**
 * Counts the containers that layers have put into the body beside the root. Comparing the number
 * before and after shows whether closed dialogs leave any behind.
 */
const layers = () => gallery.page.evaluate(() => document.querySelectorAll("body > div:not(#root)").length);

test("a confirmation is answered by its two buttons only", async () => {
	const { keyboard } = gallery.page;
	const before = await layers();
	await button("Confirm").click();
	await dialog("Save Current Scene?").waitFor();
	// Must have no effect. If it closed the question, the click on the next line would find no
	// button.
	await keyboard.press("Escape");
	await button("Don't Save").click();
	await expect.poll(answers).toEqual([false]);
	await button("Confirm").click();
	await button("Save").click();
	await expect.poll(answers).toEqual([true]);
	expect(await layers()).toBe(before);
});

test("a prompt begins with the focus, and its text selected, and gives the entered text, or null", async () => {
	const { keyboard } = gallery.page;
	await button("Prompt").click();
	await dialog("Scene Name").waitFor();
	await gallery.page.mouse.click(5, 5); // such as the second press of a double click
	// The typed text replaces the suggestion only if that is selected and the click outside has
	// not taken the focus. Otherwise the answer would not be plain Harbour.
	await keyboard.type("Harbour");
	// As where a word is composed of several keys, and Enter ends it.
	await dialog("Scene Name").getByRole("textbox").dispatchEvent("keydown", { key: "Enter", isComposing: true });
	// The Enter that ended the composition must not have answered.
	expect(await answers()).toEqual([]);
	await keyboard.press("Enter");
	await expect.poll(answers).toEqual(["Harbour"]);
	await button("Prompt").click();
	await button("Continue").click();
	await expect.poll(answers).toEqual(["New Scene"]);
	// Both ways out give null, which differs from any text, even an empty one.
	for (const cancel of [() => keyboard.press("Escape"), () => button("Cancel").click()]) {
		await button("Prompt").click();
		await dialog("Scene Name").waitFor();
		await cancel();
		await expect.poll(answers).toEqual([null]);
	}
});

test("the second click of a double click doesn't answer a question that has only just come", async () => {
	// Runs wholly within the page, since going back and forth between test and browser could take
	// longer than the moment being tested, right after the question appears.
	await button("Confirm").evaluate(async (opener: HTMLElement) => {
		opener.click();
		let save: HTMLElement | undefined;
		// Each round lets the page go on drawing and then looks again, so the click comes as early
		// as the button can be found.
		while (!save) {
			await new Promise((resolve) => setTimeout(resolve));
			const dialog = document.activeElement?.closest("[role=alertdialog]"); // it has the focus once it is shown
			save = [...(dialog?.querySelectorAll("button") ?? [])].find(({ textContent }) => textContent === "Save");
		}
		// The detail of 2 marks this as the second click of a double click. The ordinary click
		// further down has to answer the same question.
		save.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail: 2 }));
	});
	expect(await answers()).toEqual([]);
	await button("Save").click();
	await expect.poll(answers).toEqual([true]);
});

test("Escape closes a free dialog but no alert", async () => {
	const { keyboard } = gallery.page;
	await button("Alert").click();
	await dialog("Can't assign asset").waitFor();
	await keyboard.press("Escape");
	// Read at once and not polled: the alert has to be there still, not to come back.
	expect(await dialog("Can't assign asset").count()).toBe(1);
	// Where a click has taken the focus from the button.
	await dialog("Can't assign asset").getByText("The file is no image.").click();
	await keyboard.press("Enter");
	// What an alert answers doesn't matter here, only that it has answered once.
	await expect.poll(answers).toHaveLength(1);
	await button("Free dialog").click();
	await dialog("Apply texture").waitFor();
	// The button behind doesn't hear this.
	await keyboard.press("Enter");
	// Had the button behind heard Enter, a second dialog would have opened and the count would be
	// 2.
	expect(await dialog("Apply texture").count()).toBe(1);
	await keyboard.press("Escape");
	await expect.poll(answers).toHaveLength(1);
	expect(await dialog("Apply texture").count()).toBe(0);
});

test("the button that has the keys shows it; where nothing can get lost, Enter confirms from anywhere", async () => {
	const { keyboard } = gallery.page;
	// Reads the computed style, as the outline is what tells the user which button Enter will
	// press.
	const outline = (name: string) => button(name).evaluate((element) => getComputedStyle(element).outlineStyle);
	await button("Confirm").click();
	await expect.poll(() => outline("Don't Save")).toBe("solid");
	// The focus begins on the button that refuses, so a hasty Enter gives false.
	await keyboard.press("Enter");
	await expect.poll(answers).toEqual([false]);
	await button("Harmless").click();
	await expect.poll(() => outline("Clone")).toBe("solid");
	await keyboard.press("Enter");
	await expect.poll(answers).toEqual([true]);
	await button("Harmless").click();
	const notes = gallery.page.getByLabel("Notes");
	// Within the text area Enter belongs to the text: it adds a line and leaves the question open.
	await notes.press("Enter");
	expect(await notes.inputValue()).toBe("\n");
	// The click moves the focus to the switch, from where Enter still has to confirm.
	await gallery.page.getByLabel("Share Geometry").click();
	await keyboard.press("Enter");
	await expect.poll(answers).toEqual([true]);
});

test("a question asked from a menu leaves the page usable", async () => {
	await button("Options").click();
	// Not exact, because the entry's text also contains its shortcut DEL.
	await gallery.page.getByRole("menuitem", { name: "Remove" }).click();
	await button("Cancel").click();
	await expect.poll(answers).toEqual([false]);
	// The menu and the question both block the page while open. If either left it blocked, this
	// click would never get through.
	await button("Alert").click();
	await button("Continue").click();
	await expect.poll(answers).toHaveLength(1);
});

test("an inner context menu keeps the outer one closed", async () => {
	const { page } = gallery;
	await page.getByText("Inner", { exact: true }).click({ button: "right" });
	// Comparing the whole list also shows that none of the outer menu's entries are there.
	await expect.poll(menuItems).toEqual(["Inner action"]);
	await page.keyboard.press("Escape");
	await page.getByText("Outer", { exact: true }).click({ button: "right" });
	await expect.poll(menuItems).toEqual(["Copy", "Add"]);
	await page.getByRole("menuitem", { name: "Add" }).click();
	await page.getByRole("menuitem", { name: "Box Mesh" }).click();
	// Choosing an entry of the submenu has to close the menu above it too.
	expect(await page.getByRole("menu").count()).toBe(0);
});

test("texts of a menu with marks begin below each other", async () => {
	await button("Options").click();
	const starts = await gallery.page.getByRole("menu").evaluate((menu) =>
		[...menu.querySelectorAll("[role^=menuitem]")].map((item) => {
			// A range measures the text itself. The box of the entry would begin at the same place
			// whatever mark or icon stands before the text.
			const range = document.createRange();
			// Of several parts, as of an item with keys, the first.
			range.selectNodeContents([...item.childNodes].find(({ nodeType }) => nodeType === Node.TEXT_NODE) ?? item);
			return Math.round(range.getBoundingClientRect().left);
		}),
	);
	// Guards the next check, which a menu with a single entry would pass without showing anything.
	expect(starts.length).toBeGreaterThan(2);
	// A set keeps equal numbers once, so a size of 1 means that all texts begin at the same pixel.
	expect(new Set(starts).size).toBe(1);
	await gallery.page.keyboard.press("Escape");
});

test("a notice that is over at once doesn't stay", async () => {
	await gallery.call("flashNotice");
	// The notice has no end of its own, its duration being infinite, so it can go only by being
	// dismissed.
	await expect.poll(() => gallery.page.getByText("Importing", { exact: true }).count()).toBe(0);
});

test("an error stays in sight when more notices follow", async () => {
	// The error comes first and four notices follow, so by age alone it would lie at the back of
	// the stack.
	for (const kind of ["error", "info", "success", "info", "success"]) {
		await button(kind).click();
	}
	const error = gallery.page.locator("[data-sonner-toast][data-type=error]");
	const isOnTop = () =>
		error.evaluate((notice) => {
			const { x, y, width, height } = notice.getBoundingClientRect();
			// Being marked visible is not enough, since another notice may cover it. The topmost
			// element at its centre has to be the notice or a part of it.
			return notice.dataset["visible"] === "true" && notice.contains(document.elementFromPoint(x + width / 2, y + height / 2));
		});
	await expect.poll(isOnTop).toBe(true);
});

test("the palette searches 5,000 entries and gives back the exact value", async () => {
	const { page } = gallery;
	await button("Palette").click();
	// The command menu drawn in place shows the same entries, so everything below is looked up
	// within the dialog.
	const palette = page.getByRole("dialog", { name: "Commands" });
	await palette.waitFor();
	await page.keyboard.press("ArrowDown");
	expect(await palette.getByRole("option", { selected: true }).textContent()).toBe(" Mesh 0");
	// The group with the best match comes first.
	await page.keyboard.type("mesh");
	await expect.poll(() => palette.getByRole("option").first().textContent()).toBe(" Mesh 0");
	// Selects the text in the search field, so that the next search replaces it instead of being
	// added to it.
	await page.keyboard.press("Control+a");
	await page.keyboard.type("mesh 4242");
	await expect.poll(() => palette.getByRole("option").allTextContents()).toEqual([" Mesh 4242"]);
	await page.keyboard.press("Enter");
	// The value has a space at its end which the visible text lacks, so this shows that the value
	// is returned and not the text.
	expect(await answers()).toEqual([" Mesh 4242 "]);
	// The palette stays open after a choice. The letters are added to the last search, giving mesh
	// 4242zz, which matches nothing.
	await page.keyboard.type("zz");
	await palette.getByText("No results found.").waitFor();
	await page.keyboard.press("Escape");
	expect(await palette.count()).toBe(0);
});

test("the tree draws the rows in view, moves by keys and folds", async () => {
	const { page } = gallery;
	const tree = sample("Tree of 10,100 rows");
	// The tree has 100 groups of 100 meshes, which with the groups makes 10,100 rows. Fewer than
	// 40 of them may be in the document.
	expect(await tree.getByRole("treeitem").count()).toBeLessThan(40);
	await tree.getByText("Mesh 0.1", { exact: true }).click();
	await tree.getByRole("tree").focus();
	// Twenty steps from Mesh 0.1 end at Mesh 0.21, beyond the rows next to where it began.
	for (let count = 0; count < 20; count++) {
		await page.keyboard.press("ArrowDown");
	}
	await expect.poll(() => tree.getByRole("treeitem", { selected: true }).textContent()).toBe("Mesh 0.21");
	const selected = () => tree.getByRole("treeitem", { selected: true }).allTextContents();
	// Shift selects rows from where the user was, and deselects them on the way back.
	for (const [keys, spanned] of [
		["Shift+ArrowDown", ["Mesh 0.21", "Mesh 0.22"]],
		["Shift+ArrowDown", ["Mesh 0.21", "Mesh 0.22", "Mesh 0.23"]],
		["Shift+ArrowUp", ["Mesh 0.21", "Mesh 0.22"]],
		["Shift+ArrowUp", ["Mesh 0.21"]],
		["Shift+ArrowUp", ["Mesh 0.20", "Mesh 0.21"]],
		["ArrowUp", ["Mesh 0.19"]],
		["End", ["Mesh 99.99"]],
		["Home", ["Group 0"]],
	] as const) {
		// Each step goes on from the selection before it. Mesh 0.21 stays the fixed end while
		// Shift is held, also when the other end passes it upwards to 0.20. The plain ArrowUp then
		// starts from that moving end and reaches 0.19, not 0.20.
		await page.keyboard.press(keys);
		await expect.poll(selected).toEqual(spanned);
	}
	await tree.getByRole("button", { name: "Collapse" }).first().click();
	// Once Group 0 is folded, its meshes are no rows any more, so the second row is the next
	// group, and ArrowDown goes there directly.
	await expect.poll(() => tree.getByRole("treeitem").nth(1).textContent()).toBe("Group 1");
	await page.keyboard.press("ArrowDown");
	await expect.poll(selected).toEqual(["Group 1"]);
});

test("a dragged row takes its place while it moves", async () => {
	const { mouse } = gallery.page;
	const list = sample("Reorderable list");
	const rows = () => list.getByText(/^(Idle|Walk|Run|Jump)$/).allTextContents();
	await list.scrollIntoViewIfNeeded();
	// Both boxes are measured before the drag, as the rows change places during it.
	const from = (await list.getByText("Idle").boundingBox())!;
	const to = (await list.getByText("Run").boundingBox())!;
	await mouse.move(from.x + 40, from.y + 5);
	await mouse.down();
	// Many small steps let Idle pass one row after the other, down to the lower edge of Run. The
	// order is checked while the button is still held.
	await mouse.move(to.x + 40, to.y + to.height, { steps: 12 });
	await expect.poll(rows).toEqual(["Walk", "Run", "Idle", "Jump"]);
	// At one go, past two rows.
	await mouse.move(from.x + 40, from.y);
	await expect.poll(rows).toEqual(["Idle", "Walk", "Run", "Jump"]);
	await mouse.move(to.x + 40, to.y + to.height);
	await expect.poll(rows).toEqual(["Walk", "Run", "Idle", "Jump"]);
	await mouse.up();
	// Once released, Idle lies where Run was at the start, to within half a pixel.
	expect((await list.getByText("Idle").boundingBox())!.y).toBeCloseTo(to.y, 0);
});

test("the end of a drag presses nothing, Escape takes it back, and popovers of a row drag nothing", async () => {
	const { mouse, keyboard } = gallery.page;
	const list = sample("Reorderable list");
	const rows = () => list.getByText(/^(Idle|Walk|Run|Jump)$/).allTextContents();
	// Earlier tests may have moved the rows, so the first and last are taken by position and not
	// by name.
	const before = await rows();
	await list.scrollIntoViewIfNeeded();
	// Marks the list when a click from anywhere in it arrives. The mark is checked after both
	// drags, and before Open is clicked, which would set it.
	await list.evaluate((element) => element.addEventListener("click", () => element.setAttribute("data-clicked", "")));
	const [top, bottom] = [(await list.getByText(before[0]!).boundingBox())!, (await list.getByText(before[3]!).boundingBox())!];
	// Leaves the button pressed, so that the caller can either take the drag back or finish it.
	const drag = async () => {
		await mouse.move(top.x + 40, top.y + 5);
		await mouse.down();
		await mouse.move(top.x + 40, bottom.y + bottom.height, { steps: 5 });
		await expect.poll(rows).not.toEqual(before);
	};
	await drag();
	await keyboard.press("Escape");
	await expect.poll(rows).toEqual(before);
	// Released only after Escape: this must neither move the row again nor count as a click.
	await mouse.up();
	await drag();
	await mouse.up();
	expect(await list.getAttribute("data-clicked")).toBeNull();

	await list.getByText("Open").click();
	const popover = gallery.page.getByText("Beside the controls");
	const inside = (await popover.boundingBox())!;
	const order = await rows();
	await mouse.move(inside.x + 5, inside.y + 5);
	await mouse.down();
	// React passes events from a portal on to the parents in its own tree, so a press within a
	// popover could reach the row that it belongs to. The order must stay as it is.
	await mouse.move(inside.x + 5, inside.y - 300, { steps: 5 });
	await mouse.up();
	expect(await rows()).toEqual(order);
	await keyboard.press("Escape");
});

test("a row is dragged by a name that is a button, which a slip still presses", async () => {
	const { mouse } = gallery.page;
	const list = sample("Reorderable list");
	const rows = () => list.getByText(/^(Idle|Walk|Run|Jump)$/).allTextContents();
	await list.scrollIntoViewIfNeeded();
	const name = list.getByText("Walk");
	// The counter lives in the page, and the handle lets later lines read it there.
	const pressed = await name.evaluateHandle((name) => {
		const count = { clicks: 0 };
		name.addEventListener("click", () => count.clicks++);
		return count;
	});
	const before = await rows();
	const drag = async (pixels: number) => {
		// Measured anew for each drag, since the row may have moved.
		const { x, y } = (await name.boundingBox())!;
		await mouse.move(x + 5, y + 5);
		await mouse.down();
		await mouse.move(x + 5, y + 5 + pixels);
		await mouse.up();
	};
	// Two pixels are a slip: the order stays, and the button counts one click.
	await drag(2);
	expect([await rows(), await pressed.evaluate(({ clicks }) => clicks)]).toEqual([before, 1]);
	// Goes towards the side with more room, whatever order earlier tests have left: from index 0
	// or 1 down, from 2 or 3 up.
	await drag(before.indexOf("Walk") < 2 ? 300 : -300);
	expect(await rows()).not.toEqual(before);
	// Still 1, so the real drag has pressed nothing.
	expect(await pressed.evaluate(({ clicks }) => clicks)).toBe(1);
});

test("a rectangle selects the cells that it covers, a click on empty space none", async () => {
	const { mouse } = gallery.page;
	const area = sample("Rectangle selection");
	await area.scrollIntoViewIfNeeded();
	const selected = () => area.locator(".bg-selection").allTextContents();
	const first = (await area.getByText("0", { exact: true }).boundingBox())!;
	const last = (await area.getByText("5", { exact: true }).boundingBox())!;
	await mouse.move(first.x - 8, first.y - 8);
	await mouse.down();
	await mouse.move(last.x + 10, last.y + 10, { steps: 5 });
	await mouse.up();
	// The cells stand four in a row, so a rectangle from 0 to 5 covers two columns and two rows: 0
	// and 1, 4 and 5.
	await expect.poll(selected).toEqual(["0", "1", "4", "5"]);
	// With Ctrl or Shift, another rectangle adds to them, and a slip into a gap takes nothing away.
	const third = (await area.getByText("2", { exact: true }).boundingBox())!;
	await gallery.page.keyboard.down("Shift");
	await mouse.move(third.x - 8, third.y - 8);
	await mouse.down();
	await mouse.move(third.x + 10, third.y + 10, { steps: 5 });
	await mouse.up();
	// The same point in the gap as at the start. With Shift held, the click covers no cell and has
	// to leave the selection alone.
	await mouse.click(first.x - 8, first.y - 8);
	await gallery.page.keyboard.up("Shift");
	await expect.poll(selected).toEqual(["0", "1", "2", "4", "5"]);
	await area.getByText("Open").click();
	await gallery.page.getByText("Beside the controls").click();
	await gallery.page.keyboard.press("Escape");
	// Clicks within the popover are no clicks on empty space, although it was opened from this
	// area.
	expect(await selected()).toEqual(["0", "1", "2", "4", "5"]);
	// Scrolls back to the start, so that the point measured at the beginning lies in the gap
	// again.
	await area.evaluate((element) => element.querySelector(".overflow-auto")!.scrollTo(0, 0));
	// Without a key held, the same click clears the selection.
	await mouse.click(first.x - 8, first.y - 8);
	await expect.poll(selected).toEqual([]);
});
