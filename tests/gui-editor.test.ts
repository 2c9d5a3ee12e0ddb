/*
 * Drives the menu editor through its own windows and compares what they show with what lies on
 * disk. One application, started in beforeAll, serves all the tests through `editor`, `viewport`
 * and `browser`; each test makes or writes a .gui file in the assets folder, opens it with `open`,
 * edits it and checks the result with `read`. Changes of files reach the windows with some delay,
 * hence the many polls. Order counts: the menu that the first test lays over the scene is still
 * there when the last one quits, and that one ends the application, so a new test belongs before
 * it.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PlainRecord } from "korvale";
import type { AdvancedDynamicTexture, Text } from "korvale-gui";
import sharp from "sharp";
import { beforeAll, expect, test } from "vitest";
import { openFixture } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { Viewport } from "./support/viewport.ts";
import { TestWindow } from "./support/window.ts";

let editor: TestWindow;
let viewport: Viewport;
let browser: AssetsBrowser;

const pathOf = (name: string) => join(editor.projectFolder, "assets", name);
/**
 * Parses the file anew on each call, so it shows the last save and never what a window still
 * holds. It throws if the file is missing.
 */
const read = (name: string): PlainRecord => JSON.parse(readFileSync(pathOf(name), "utf8"));

beforeAll(async () => {
	editor = await openFixture("every-kind");
	viewport = await Viewport.of(editor);
	browser = new AssetsBrowser(editor);
	await browser.browse("assets");
	// One plain colour with 204 of red and no blue, so that a patch of the rendered menu can be
	// recognised by the distance between the two channels.
	const wood = sharp({ create: { width: 200, height: 100, channels: 3, background: "#cc5500" } }).png();
	writeFileSync(pathOf("wood.png"), await wood.toBuffer());
});

/** Opens a menu by a double click on its cell. */
async function open(name: string): Promise<TestWindow> {
	const { application } = editor;
	// The pages that are open already are remembered before the double click. Without this a
	// second window on the same file could not be told from the first.
	const known = application.pages("secondary");
	await browser.cell(name).dblclick();
	const title = new RegExp(`^GUI Editor .*${name}`);
	let window: TestWindow | undefined;
	// The page appears before its heading does, so each round looks for both. While there is no
	// page the callback gives undefined, which keeps the poll going; once it passes, `window` is
	// set, and the return below relies on that.
	await expect
		.poll(async () => {
			const page = application.pages("secondary").find((page) => !known.includes(page));
			window = page && new TestWindow(application, page);
			return page?.getByRole("heading", { name: title }).isVisible();
		})
		.toBe(true);
	return window!;
}

/** Of the question that stands before the window. */
const answer = (window: TestWindow, name: string) => window.page.getByRole("alertdialog").getByRole("button", { name, exact: true });

/** The texts of the menus that lie over the open scene. */
const seeTexts = () =>
	viewport.editor.evaluate(({ layout }) =>
		layout.preview
			.scene!.textures.filter((texture): texture is AdvancedDynamicTexture => texture.getClassName() === "AdvancedDynamicTexture")
			.flatMap(({ root }) => [...root.walk()].filter((control) => "text" in control).map((control) => (control as Text).text)),
	);

test("a menu is made by hand, shown by its cell, laid over the scene, and followed there", async () => {
	await browser.choose("Add", "Fullscreen GUI");
	const window = await open("New GUI.gui");
	const { page, application } = { page: window.page, application: editor.application };
	const inspector = page.getByTestId("inspector");
	// The menu is opened only to see that a new file has nothing to undo. Escape closes it again
	// before the buttons are used.
	await window.click("Edit");
	expect(await page.getByRole("menuitem", { name: "Undo" }).isDisabled()).toBe(true);
	await window.keys("Escape");
	expect(await inspector.getByLabel("Width", { exact: true }).inputValue()).toBe("1920");

	// Each control goes into the one added before it: the column into the container, the text into
	// the column. That is why the file is read through three levels of children below.
	await window.click("Add Container", "Add Column", "Add Text");
	expect(await inspector.getByLabel("Unit of Width", { exact: true }).textContent()).toBe("auto");
	// What is being typed is saved, too.
	await inspector.getByLabel("Text", { exact: true }).fill("Harbour\nat night");
	await window.save("GUI saved");
	expect(read("New GUI.gui").content.root.children[0].children[0].children[0].text).toBe("Harbour\nat night");
	// The text with two lines has shown that a line break survives saving. This shorter one is
	// what the scene has to show later.
	await inspector.getByLabel("Text", { exact: true }).fill("Harbour");

	await window.click("Add Image");
	// The answer must be ready before the click that opens the file dialog. Awaiting it afterwards
	// makes sure that the dialog was really asked for.
	const chosen = application.dialogs.answerNext(pathOf("wood.png"));
	await window.click("Choose Image");
	await chosen;
	await window.click("Add Button", "Add Button");
	// Along the column's width.
	const canvas = (await page.getByLabel("Design").boundingBox())!;
	const handle = page.locator('[data-handle="lower right"]');
	// parseInt stops at the percent sign: a label of "45%" gives 45 and then 0.45, the pixels of
	// the page for one unit of the menu.
	const zoom = Number.parseInt((await page.getByLabel("Zoom", { exact: true }).textContent())!, 10) / 100;
	const { x, y } = (await handle.boundingBox())!;
	// The pointer takes the handle four pixels inside its corner and moves by 40 units, converted
	// to pixels by the zoom. A width of 320 becomes about 360; the tolerance makes up for whole
	// percents and pixels.
	await window.drag({ x: x + 4, y: y + 4 }, { x: x + 4 + 40 * zoom, y: y + 4 });
	await expect.poll(async () => Math.abs(Number(await inspector.getByLabel("Width", { exact: true }).inputValue()) - 360)).toBeLessThan(8);
	// One undo has to take back the whole drag, not just its last movement, and one redo has to
	// bring it back.
	await window.keys("Control+Z");
	expect(await inspector.getByLabel("Width", { exact: true }).inputValue()).toBe("320");
	await window.keys("Control+Shift+Z");
	expect(await inspector.getByLabel("Width", { exact: true }).inputValue()).not.toBe("320");
	await window.keys("Control+Z");
	// Over the inspector, whose labels are no text to select.
	await window.drag({ x: x + 4, y: y + 4 }, inspector.getByText("Opacity", { exact: true }));
	expect(await page.evaluate(() => String(getSelection()))).toBe("");
	await window.keys("Control+Z");
	// The outermost row stands for the menu itself.
	await window.click(page.getByRole("treeitem", { name: "New GUI", exact: true }));
	// The name inside the menu is independent of the file's: the file stays "New GUI.gui" while
	// its `name` becomes "Harbour menu".
	await inspector.getByLabel("Name", { exact: true }).fill("Harbour menu");
	expect(canvas.width).toBeGreaterThan(400);
	await window.save("GUI saved");

	const { name, content, base64String, guiType } = read("New GUI.gui");
	expect(name).toBe("Harbour menu");
	const [panel] = content.root.children;
	const classes = panel.children[0].children.map(({ className }: PlainRecord) => className);
	expect([guiType, content.width, content.height, classes]).toEqual(["fullscreen", 1920, 1080, ["Text", "Image", "Button", "Button"]]);
	// The dialog was given an absolute path, but the file holds one relative to the project.
	expect(panel.children[0].children[1].source).toBe("assets/wood.png");
	const image = sharp(Buffer.from(base64String.slice("data:image/png;base64,".length), "base64"));
	expect(await image.metadata()).toMatchObject({ width: 1920, height: 1080 });
	// The patch of 40 by 20 has its centre at 960, 480, on the wooden picture. It is rendered into
	// a buffer first because sharp takes its statistics from the input and would ignore a pending
	// extract.
	const { dominant } = await sharp(await image.extract({ left: 940, top: 470, width: 40, height: 20 }).toBuffer()).stats();
	expect(dominant.r - dominant.b).toBeGreaterThan(100);
	// The icon in the browser is the very picture stored in the file, so it has to change with
	// each save.
	await expect.poll(() => browser.cell("New GUI.gui").locator("img").getAttribute("src")).toBe(base64String);

	await viewport.dropAssets([0, 0, 0], pathOf("New GUI.gui"));
	// The picture has no text and drops out of the list; each button contributes the label inside
	// it.
	await expect.poll(seeTexts).toEqual(["Harbour", "Button", "Button"]);
	// Selected before the menu is saved again, so that the last check can tell whether renewing
	// the menu in the scene disturbs the selection there.
	await editor.select("Sphere");
	await window.click(page.getByRole("treeitem", { name: "Text", exact: true }));
	await inspector.getByLabel("Text", { exact: true }).fill("Lighthouse");
	await window.save("GUI saved");
	await expect.poll(seeTexts).toEqual(["Lighthouse", "Button", "Button"]);
	expect(await editor.page.getByTestId("graph").getByRole("treeitem", { name: "Sphere", selected: true }).count()).toBe(1);
	await window.close();
}, 400_000);

/**
 * `more` is spread last and replaces whole keys. A caller that passes its own `content` loses the
 * root built here, and `text` has no effect then.
 */
const menu = (text: string, more: PlainRecord = {}) => ({
	name: "Menu",
	uniqueId: 4711,
	guiType: "fullscreen",
	content: {
		root: { className: "Container", name: "root", width: "100%", height: "100%", children: [{ className: "Text", name: "Title", text }] },
	},
	...more,
});

test("unsaved edits are asked about, follow a renamed file, and win over those of others", async () => {
	writeFileSync(pathOf("start.gui"), JSON.stringify(menu("Start")));
	const window = await open("start.gui");
	const title = window.page.getByTestId("inspector").getByLabel("Text", { exact: true });
	// The inspector shows the selected control, so the row is clicked again before the field is
	// read after a reload.
	const show = () => window.click(window.page.getByRole("treeitem", { name: "Title", exact: true }));
	await show();
	expect(await title.inputValue()).toBe("Start");

	// A text editor, while nothing is unsaved here.
	writeFileSync(pathOf("start.gui"), JSON.stringify(menu("Begin")));
	// With nothing unsaved the window takes over the new content without a question. The poll
	// waits until the change on disk has been noticed.
	await expect
		.poll(async () => {
			await show();
			return title.inputValue();
		})
		.toBe("Begin");
	await browser.rename("start.gui", "title.gui");
	await window.page.getByRole("heading", { name: /title\.gui/ }).waitFor();
	await expect.poll(() => window.page.title()).toBe("title.gui");

	// The edit has to come before the foreign write. The other way round the window would just
	// load "Theirs", as it did with "Begin".
	await title.fill("Mine");
	writeFileSync(pathOf("title.gui"), JSON.stringify(menu("Theirs")));
	await window.sees(/Others have changed "title.gui"/);
	// Cancel keeps both the window and the edit, so the same question can be answered with Save
	// next. That save wins over the content on disk.
	await window.click("Close", answer(window, "Cancel"));
	expect(await title.inputValue()).toBe("Mine");
	await window.click("Close", answer(window, "Save"));
	await expect.poll(() => window.page.isClosed()).toBe(true);
	expect(read("title.gui").content.root.children[0].text).toBe("Mine");
	expect(existsSync(pathOf("start.gui"))).toBe(false);
	// The version that was overwritten has to be in the trash. Its name there is left open, so the
	// contents are searched and one match is enough.
	const trash = join(editor.application.folder, "home/data/Trash/files");
	expect(readdirSync(trash).map((name) => readFileSync(join(trash, name), "utf8"))).toContainEqual(expect.stringContaining("Theirs"));
}, 400_000);

test("a menu that was committed with git's marks opens with the first version, and the editor's console says so", async () => {
	const text = JSON.stringify(menu("Mine"), null, 4);
	// The indented JSON has "Mine" on a line of its own. That line becomes five: the opening mark,
	// the line itself, the divider, a copy with "Theirs", and the closing mark. The file is no
	// valid JSON until one side is chosen.
	const marked = text.replace(/^.*"Mine".*$/m, (line) => `<<<<<<< HEAD\n${line}\n=======\n${line.replace("Mine", "Theirs")}\n>>>>>>> main`);
	writeFileSync(pathOf("merged.gui"), marked);
	const window = await open("merged.gui");
	await window.click(window.page.getByRole("treeitem", { name: "Title", exact: true }));
	expect(await window.page.getByTestId("inspector").getByLabel("Text", { exact: true }).inputValue()).toBe("Mine");
	await editor.sees(/merged\.gui" holds two versions/);
	await window.close();
}, 400_000);

test("controls are selected by a rectangle and moved by keys; a second window on the file follows, and a file that can't be written stays", async () => {
	const button = (name: string, left: number) => ({ className: "Button", name, left, width: 200, height: 100 });
	const children = [button("One", -200), button("Other", 200)];
	const root = { className: "Container", name: "root", width: "100%", height: "100%", children };
	writeFileSync(pathOf("pair.gui"), JSON.stringify(menu("", { content: { root, width: 1920, height: 1080 } })));
	const first = await open("pair.gui");
	const box = (await first.page.getByLabel("Design").boundingBox())!;
	const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
	const zoom = Number.parseInt((await first.page.getByLabel("Zoom", { exact: true }).textContent())!, 10) / 100;
	// The rectangle reaches 400 units to either side of the middle and 200 up and down, which
	// encloses both buttons. It starts on an empty spot, since a drag that starts on a control
	// moves it.
	await first.drag({ x: x - 400 * zoom, y: y - 200 * zoom }, { x: x + 400 * zoom, y: y + 200 * zoom });
	expect(await first.page.getByRole("treeitem", { selected: true }).count()).toBe(2);
	// An arrow moves by 1 and with Shift by 10: left goes from -200 to -198 and from 200 to 202,
	// top from 0 to 10 for both.
	await first.keys("ArrowRight", "ArrowRight", "Shift+ArrowDown");

	// Opened before the first window saves, so it starts with -200 and has to follow the file to
	// -198.
	const second = await open("pair.gui");
	await first.save("GUI saved");
	const positions = () => read("pair.gui").content.root.children.map(({ left, top }: PlainRecord) => [left, top]);
	expect(positions()).toEqual([
		[-198, 10],
		[202, 10],
	]);
	const left = second.page.getByTestId("inspector").getByLabel("Left", { exact: true });
	await expect
		.poll(async () => {
			await second.click(second.page.getByRole("treeitem", { name: "One", exact: true }));
			return left.inputValue();
		})
		.toBe("-198");

	// Takes the right to write away. A process that runs as root would write all the same, and the
	// messages below would not come.
	chmodSync(pathOf("pair.gui"), 0o444);
	await second.type(left, "-300");
	await second.keys("Control+S");
	await second.sees(/could not be saved/);
	await second.sees(/is read-only/);
	expect(positions()[0]).toEqual([-198, 10]);
	chmodSync(pathOf("pair.gui"), 0o644);
	// The failed save left the edit in the window, so the same -300 gets through once the file can
	// be written again.
	await second.save("GUI saved");
	expect(positions()[0]).toEqual([-300, 10]);

	// Each moves one of them.
	const ownLeft = first.page.getByTestId("inspector").getByLabel("Left", { exact: true });
	const showLeft = async (name: string) => {
		await first.click(first.page.getByRole("treeitem", { name, exact: true }));
		return ownLeft.inputValue();
	};
	// The first window must have taken over -300 before it is edited; otherwise the merge below
	// would start from an older state.
	await expect.poll(() => showLeft("One")).toBe("-300");
	await showLeft("Other");
	await first.type(ownLeft, "350");
	await second.type(left, "-310");
	await second.save("GUI saved");
	await first.sees(/Others have changed "pair.gui"/);
	// The first window changed only "Other" and the second only "One". Saving the first must keep
	// both, so the file ends with -310 and 350.
	await first.save("GUI saved");
	expect(positions()).toEqual([
		[-310, 10],
		[350, 10],
	]);
	await expect.poll(() => showLeft("One")).toBe("-310");
	await second.close();
	await first.close();
	await expect.poll(() => editor.application.pages("secondary")).toEqual([]);
}, 400_000);

test("quitting asks about unsaved edits first, and a file that can't be edited says why", async () => {
	writeFileSync(pathOf("vr.gui"), JSON.stringify(menu("", { guiType: "mesh" })));
	const strange = await open("vr.gui");
	await strange.sees(/This one is "mesh"/);
	await strange.keys("Control+S");
	await strange.close();
	await expect.poll(() => strange.page.isClosed()).toBe(true);
	// Ctrl+S must leave a file of this kind as it was, and the window closes without a question
	// because there is nothing to save.
	expect(read("vr.gui")).toEqual(menu("", { guiType: "mesh" }));

	writeFileSync(pathOf("quick.gui"), JSON.stringify(menu("Quick")));
	const quick = await open("quick.gui");
	await quick.click("Add Button");
	const corners = ["upper left", "lower right"].map((name) => quick.page.locator(`[data-handle="${name}"]`).boundingBox());
	const [first, last] = (await Promise.all(corners)).map((box) => box!);
	// Averages the outer edges of two opposite handles, which gives the middle of the button
	// whatever the size of the handles.
	const middle = { x: (first!.x + last!.x + last!.width) / 2, y: (first!.y + last!.y + last!.height) / 2 };
	// Whoever has just written the text of a button moves the button.
	await quick.page.mouse.dblclick(middle.x, middle.y);
	// Typing before the field has the focus would send the letters to the window as keys.
	await quick.page.waitForFunction(() => document.activeElement?.matches("input, textarea"));
	await quick.page.keyboard.type("Play");
	await quick.drag(middle, { x: middle.x + 40, y: middle.y + 40 });
	const button = quick.page.getByRole("treeitem", { name: "Button", exact: true, selected: true });
	// The locator asks for a selected row, so this click waits until the drag has left the button
	// selected. Control+ArrowUp then puts it before the title, which the order in the file
	// confirms.
	await quick.click(button);
	await quick.keys("Control+ArrowUp");
	expect([await button.count(), await quick.page.getByRole("treeitem", { selected: true }).count()]).toEqual([1, 1]);
	await quick.keys("Control+S");
	await quick.close();
	await expect.poll(() => quick.page.isClosed()).toBe(true);
	const [moved, title] = read("quick.gui").content.root.children;
	// The label still has left and top at 0, so the drag moved the button and not the text inside
	// it.
	expect([moved.className, title.className, moved.children[0]]).toMatchObject(["Button", "Text", { text: "Play", left: 0, top: 0 }]);
	expect(Math.min(moved.left, moved.top)).toBeGreaterThan(0);

	writeFileSync(pathOf("last.gui"), JSON.stringify(menu("Last")));
	const window = await open("last.gui");
	await window.click("Add Text");
	await expect.poll(() => window.page.title()).toBe("● last.gui");
	await editor.click("File", "Generate All Scenes and Assets...");
	// Generating works with files as they were last saved, so it names the menu whose window title
	// carries the dot.
	await editor.sees("Not saved, and as last saved in the game: last.gui.");
	await editor.click("Cancel");
	// Each window with unsaved edits is asked in turn, and one Cancel stops quitting altogether:
	// the editor still shows its inspector. The second attempt saves the menu first and comes to
	// the scene after that.
	await editor.keys("Control+Q");
	await window.click(answer(window, "Cancel"));
	await editor.sees("Inspector");
	await window.keys("Control+Q");
	await window.click(answer(window, "Save"));
	// The menus of the first test lie over the scene.
	await editor.click(answer(editor, "Don't Save"));
	await editor.application.ended();
	// The title and the added text make two, so the save was complete before the application
	// ended.
	expect(read("last.gui").content.root.children).toHaveLength(2);
}, 400_000);
