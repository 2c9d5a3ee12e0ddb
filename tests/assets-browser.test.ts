/*
 * Uses the assets browser as a user would, by mouse, keys, menus, drops and dialogs, and compares
 * what it shows with what lies on disk, in the trash and in the scene. The tests prepare their own
 * copy of a fixture through one helper, which starts the application and returns the window, the
 * browser and the folders to look at, so they share no state. Within a test the steps build on
 * each other: selection, focus, search text and the files that were copied carry over from one to
 * the next. Where the grid can't tell the whole selection, it is read from the editor's state.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { TestApplication } from "./support/application.ts";
import { AssetsBrowser } from "./support/assets-browser.ts";
import { letterAsStl } from "./support/letter-f.ts";
import { Viewport } from "./support/viewport.ts";
import type { TestWindow } from "./support/window.ts";

/** Opens a copy of a fixture with these files added. */
async function open(fixture: string, files: Record<string, string> = {}, { trust = false } = {}) {
	const application = new TestApplication();
	const projectFile = application.copyFixture(fixture);
	const folder = dirname(projectFile);
	for (const [path, text] of Object.entries(files)) {
		// The paths may lead through folders that don't exist yet, as in
		// "assets/textures/wood/oak.png".
		mkdirSync(dirname(join(folder, path)), { recursive: true });
		writeFileSync(join(folder, path), text);
	}
	// The user's code editor and browser write down what they were asked to open.
	for (const program of ["code", "xdg-open"]) {
		const path = join(application.dialogs.programs, program);
		// The number of arguments comes first, so a path that was split at a space would show up
		// as a count above 1.
		writeFileSync(path, `#!/bin/sh\nprintf '%s\\n' "$#" "$@" > "${application.folder}/opened-by-${program}"\n`);
		chmodSync(path, 0o755);
	}
	await application.start({ args: [projectFile] });
	const window = await application.editor(projectFile, { trust });
	const browser = new AssetsBrowser(window);
	// The listing arrives after the window does. Waiting here lets callers read names at once, but
	// it needs a project with an "assets" folder.
	await browser.cell("assets").waitFor();
	return { application, window, browser, folder, trash: join(application.folder, "home/data/Trash/files") };
}

/**
 * Returns the unfinished assertion: callers add toBe(true) or toBe(false) and await it. The path
 * is the message, so a timeout tells which file it was about.
 */
const isThere = (window: TestWindow, path: string) => expect.poll(() => existsSync(join(window.projectFolder, path)), { message: path });

test("folders are browsed by tree, breadcrumb and double click; searches find, hidden things stay hidden", async () => {
	const { window, browser, folder } = await open("empty", {
		"assets/textures/wood/oak.png": "",
		"assets/textures/editor_preview.png": "",
		"assets/level.scene/config.json": "{}",
		"assets/walk.navmesh/config.json": "{}",
		"assets/editor-generated_a.png": "",
		"assets/former/editor-generated_b.png": "",
		"assets/b.md": "",
		"node_modules/texture-tools/index.js": "",
		"src/main.ts": "",
		".hidden/a": "",
	});
	// The folder ".hidden" was written to disk like the others but isn't listed.
	expect(await browser.names()).toEqual(["assets", "node_modules", "project.kvleditor", "src"]);
	expect(await browser.panel.getByLabel("Back").isDisabled()).toBe(true);

	await browser.folder("assets").click();
	await browser.cell("b.md").waitFor();
	// The generated image is missing here, and scenes and navmeshes, which are folders on disk,
	// are listed as entries beside the others.
	expect(await browser.names()).toEqual(["b.md", "former", "level.scene", "textures", "walk.navmesh"]);
	await browser.cell("former").dblclick();
	await window.sees("This folder only holds generated files. The options above show them.");
	await browser.folder("assets").click();
	// The image files in this folder are empty, so there is nothing to see yet: the element only
	// has to be attached.
	await browser.cell("textures").locator("img").waitFor({ state: "attached" });
	// Other programs write here, too.
	writeFileSync(join(folder, "assets/exported.txt"), "");
	// Nobody presses Refresh here, so the cell only comes, and goes again, if the browser notices
	// changes on disk by itself.
	await browser.cell("exported.txt").waitFor();
	rmSync(join(folder, "assets/exported.txt"));
	await browser.cell("exported.txt").waitFor({ state: "detached" });
	// The double click opens the row in the tree, so that folders below it become rows that can be
	// waited for.
	await browser.folder("assets").dblclick();
	mkdirSync(join(folder, "assets/unpacked"));
	await browser.folder("unpacked").waitFor();
	rmSync(join(folder, "assets/unpacked"), { recursive: true });
	await browser.folder("unpacked").waitFor({ state: "detached" });

	// Upper case finds lower case: "LE" matches "level.scene" but neither "walk.navmesh" nor
	// "b.md".
	await browser.panel.getByLabel("Search assets").fill("LE");
	await expect.poll(() => browser.names()).toEqual(["level.scene"]);
	const toggleGenerated = () => window.click(browser.panel.getByLabel("Options"), "Show Generated Files");
	await toggleGenerated();
	await expect.poll(() => browser.names()).toContain("editor-generated_a.png");
	// The same menu entry switches both ways, so this second call has to hide again what the first
	// one showed.
	await toggleGenerated();
	await expect.poll(() => browser.names()).not.toContain("editor-generated_a.png");

	await browser.panel.getByLabel("Search folders").fill("tex");
	await browser.folder("textures").waitFor();
	// "texture-tools" would match "tex" as well, but it lies in node_modules, which the search
	// neither enters nor expands.
	expect(await browser.folder("texture-tools").count()).toBe(0);
	expect(await browser.folder("node_modules").getAttribute("aria-expanded")).toBe("false");

	await browser.cell("textures").dblclick();
	await browser.cell("wood").dblclick();
	await browser.cell("oak.png").waitFor();
	await browser.panel.getByLabel("breadcrumb").getByText("assets").click();
	await browser.cell("textures").waitFor();
	// Back leads to the parent, not to the folder seen before: from "assets" that is the project
	// folder with "src", although "wood" was the last one visited.
	await browser.panel.getByLabel("Back").click();
	await browser.cell("src").waitFor();

	// From elsewhere in the window, behind more files than are listed at first.
	for (let index = 0; index < 600; index++) {
		writeFileSync(join(folder, `assets/textures/wood/leaf ${index}.txt`), "");
	}
	// The first name is that of a generated file in "former", which the grid is hiding at this
	// point. Choosing it by name has to show and select it nevertheless.
	for (const name of ["editor-generated_b.png", "oak.png"]) {
		await window.click("Console");
		await window.keys("Control+P");
		await window.page.getByPlaceholder("Type a command or search...").fill(name);
		await window.page.getByRole("dialog").getByRole("option", { name }).waitFor();
		await window.keys("Enter");
		await browser.cell(name).waitFor();
		expect(await browser.selected()).toEqual([name]);
	}

	// "wood" is the folder on view since oak.png was opened, so its parent takes it away under the
	// browser's feet. The browser has to say so instead of showing an empty or outdated list.
	rmSync(join(folder, "assets/textures"), { recursive: true });
	await browser.panel.getByLabel("Refresh").click();
	await window.sees("This folder can't be shown");
});

test("cells are selected as files are everywhere", async () => {
	// Twenty-six files, a.txt to z.txt, so that a selection can be written as a word of first
	// letters: "bd" stands for b.txt and d.txt.
	const files = Object.fromEntries([..."abcdefghijklmnopqrstuvwxyz"].map((name) => [`assets/${name}.txt`, ""]));
	const { window, browser } = await open("empty", files);
	await browser.browse("assets");
	const { page } = window;
	const press = (name: string, ...modifiers: ("Control" | "Shift")[]) => browser.cell(`${name}.txt`).click({ modifiers });
	const selected = async () => (await browser.selected()).map((name) => name[0]).join("");

	await press("b");
	await press("d", "Control");
	await expect.poll(selected).toBe("bd");
	// Shift selects the range from the cell that was clicked last, d, back to a. It includes c,
	// which had never been clicked.
	await press("a", "Shift");
	await expect.poll(selected).toBe("abcd");
	// A right click on a selected cell keeps the whole selection for the menu; further down, one
	// on e.txt, which is outside of it, selects that file alone.
	await browser.cell("b.txt").click({ button: "right" });
	await page.getByText("Rename...").waitFor();
	await expect.poll(selected).toBe("abcd");
	await window.keys("Escape");
	await browser.cell("e.txt").click({ button: "right" });
	await page.getByText("Rename...").waitFor();
	await expect.poll(selected).toBe("e");
	await window.keys("Escape");

	// By keys alone.
	await window.keys("ArrowRight", "Shift+ArrowRight");
	// The keys go on from e.txt, where the right click was: one step to f, then the selection is
	// extended to g.
	await expect.poll(selected).toBe("fg");
	// Home goes to a.txt and the arrow on to b.txt, so the menu key has to open the menu for that
	// cell without any pointer.
	await window.keys("Home", "ArrowRight", "ContextMenu");
	await page.getByText("Rename...").waitFor();
	await expect.poll(selected).toBe("b");
	// Cutting isn't supported for files, and the user is told what to do instead.
	await window.keys("Escape", "Control+x");
	await window.sees("To move files, drag them onto a folder.");

	// A rectangle from the margin, pulled out of the grid below: it scrolls.
	const box = (await browser.grid.boundingBox())!;
	// The drag has to begin in the margin, beside the cells: pressed on a cell it would drag the
	// file rather than draw a rectangle.
	await page.mouse.move(box.x + 9, box.y + 5);
	await page.mouse.down();
	await page.mouse.move(box.x + 200, box.y + 60, { steps: 4 });
	await expect.poll(selected).toBe("ab");
	await page.mouse.move(box.x + box.width - 30, box.y + box.height + 60, { steps: 4 });
	const { editor } = await Viewport.of(window);
	// Counts in the editor's state rather than in the grid, so cells that are scrolled out of view
	// are included.
	const count = () => editor.evaluate(({ layout }) => layout.assets.state.selectedKeys.length);
	// The pointer is held 60 pixels below the grid without moving any more. The grid has to keep
	// scrolling by itself until the rectangle has reached all 26 files.
	await expect.poll(count).toBe(26);
	await page.mouse.up();
	// A click on the same spot in the margin touches no cell and clears the selection. With the
	// right button it opens the menu of the folder.
	await browser.grid.click({ position: { x: 9, y: 5 } });
	await expect.poll(count).toBe(0);
	await browser.grid.click({ position: { x: 9, y: 5 }, button: "right" });
	const menu = page.getByRole("menu");
	await menu.waitFor();
	await window.keys("Escape");
	await menu.waitFor({ state: "detached" });
	// The menu has to be gone first, or it would take the keys instead of the grid.
	await window.keys("Control+a");
	await expect.poll(count).toBe(26);

	// What a search hides is deselected, unless it is new.
	const search = browser.panel.getByLabel("Search assets");
	await search.fill("b.t");
	await expect.poll(count).toBe(1);
	// All the files match "t" again because of their extension, but only b.txt is still selected:
	// what the narrower search dropped doesn't come back.
	await search.fill("t");
	await expect.poll(selected).toBe("b");
	await browser.choose("Create Directory");
	// "New Folder" has no "t" in its name. It is shown and selected in spite of the search, or the
	// user would think that nothing had been created.
	await expect.poll(() => browser.selected()).toEqual(["New Folder"]);
});

test("each folder begins at its top, a name is typed to its end, and one comes back to the folder that one has left", async () => {
	// Makes folders a0 to a99 and b0 to b99 with one file in each; index 150, for example, gives
	// "b50/x150.txt". The map further down adds 200 files to b99, so that this folder, too, is
	// long enough to be scrolled.
	const files = Array.from({ length: 200 }, (_, index) => [`assets/${index < 100 ? "a" : "b"}${index % 100}/x${index}.txt`, ""]);
	const { window, browser, folder } = await open("empty", {
		...Object.fromEntries(files),
		...Object.fromEntries(files.map((_, index) => [`assets/b99/x ${index}.txt`, ""])),
	});
	await browser.browse("assets");
	// A browser limits the offset to what can be scrolled, so 100,000 simply means the end.
	const scroll = (top: number) => browser.grid.evaluate((grid, top) => grid.scrollTo({ top }), top);
	const scrolled = () => browser.grid.evaluate((grid) => grid.scrollTop);
	const search = browser.panel.getByLabel("Search assets");

	await browser.cell("a0").click();
	await window.keys("F2");
	await window.page.keyboard.type("ab");
	await scroll(100_000);
	await browser.cell("b99").waitFor();
	writeFileSync(join(folder, "assets/0.txt"), "");
	// The cell with the open name field has to outlive two things: being scrolled far out of view,
	// and a new listing caused by the file that was just written. If it were removed and made
	// anew, the typed text would be lost.
	await expect.poll(async () => (await browser.names()).includes("a0")).toBe(true);
	expect(await browser.grid.getByLabel("Name", { exact: true }).inputValue()).toBe("ab");
	await window.page.keyboard.type("c");
	await window.keys("Escape");
	// Escape drops "abc", so the folder keeps its name on disk.
	expect(existsSync(join(folder, "assets/a0"))).toBe(true);

	await search.fill("b");
	// The grid was at its end before, and a new search has to begin at the top.
	await expect.poll(scrolled).toBe(0);
	await scroll(100_000);
	await browser.cell("b99").dblclick();
	// This name has no "b" in it, so it only appears if the search of the former folder doesn't
	// filter this one.
	await browser.cell("x 0.txt").waitFor();
	expect(await scrolled()).toBe(0);
	await browser.panel.getByLabel("Back").click();
	await browser.cell("b99").waitFor();
	// b99 is near the end of the list. Back at the top it would be out of view, and the user would
	// have to look for it again.
	expect(await scrolled()).toBeGreaterThan(0);
});

test("with a search, only the files that it shows are selected", async () => {
	const { window, browser } = await open("empty", { "assets/a1.txt": "", "assets/b.txt": "", "assets/c1.txt": "", "assets/d.txt": "" });
	await browser.browse("assets");
	await browser.panel.getByLabel("Search assets").fill("1");
	await browser.cell("a1.txt").click();
	// b.txt lies between the two in the folder but is hidden by the search, so the range must not
	// include it.
	await browser.cell("c1.txt").click({ modifiers: ["Shift"] });
	const { editor } = await Viewport.of(window);
	// Read from the state, because a selected file that is hidden has no cell that could show it.
	const names = () => editor.evaluate(({ layout }) => layout.assets.state.selectedKeys.map((path) => path.split("/").at(-1)));
	await expect.poll(names).toEqual(["a1.txt", "c1.txt"]);
	await browser.cell("a1.txt").click();
	await window.keys("Control+a");
	await expect.poll(names).toEqual(["a1.txt", "c1.txt"]);
	// Nor are the others there again once some are removed.
	await browser.cell("a1.txt").click();
	await window.choose(browser.cell("a1.txt"), "Remove");
	await browser.cell("a1.txt").waitFor({ state: "detached" });
	expect(await browser.names()).toEqual(["c1.txt"]);
});

test("after a file was renamed or removed, Ctrl+Z among the files leaves the scene alone", async () => {
	const { window, browser } = await open("every-kind", { "assets/a.txt": "a" });
	await window.select("Sphere");
	const viewport = await Viewport.of(window);
	const before = await viewport.field("Position x");
	// This gives the scene a step that could be undone. If Ctrl+Z reached the scene while the
	// files have the keys, the 7 would disappear.
	await window.type("Position x", "7");
	await browser.browse("assets");
	await window.tells("Assets updated successfully", () => browser.rename("a.txt", "b.txt"));
	// A rename isn't undone by Ctrl+Z. The user gets a message about it, and the scene's last step
	// stays untouched.
	await window.tells('"a.txt" was renamed', () => window.keys("Control+z"));
	expect(await viewport.field("Position x")).toBe("7");
	await window.choose(browser.cell("b.txt"));
	await window.page.getByRole("menuitem", { name: "Remove", exact: true }).click();
	await browser.cell("b.txt").waitFor({ state: "detached" });
	await window.tells('"b.txt" is in the system\'s trash', () => window.keys("Control+z"));
	expect(await viewport.field("Position x")).toBe("7");
	// Selecting the object takes the focus away from the files, and now the same keys do undo the
	// change of the position.
	await window.select("Sphere");
	await window.keys("Control+z");
	await expect.poll(() => viewport.field("Position x")).toBe(before);
});

test("users who type a value while files are moved keep the keyboard", async () => {
	const { window, browser } = await open("every-kind", { "assets/a.txt": "a", "assets/notes/b.txt": "b" });
	await browser.browse("assets");
	// The move below applies to the selected files, so one has to be selected before the focus
	// goes to the inspector.
	await browser.cell("a.txt").click();
	await window.select("Sphere");
	const { editor } = await Viewport.of(window);
	const field = window.page.getByTestId("inspector").getByLabel("Position x", { exact: true });
	await field.click();
	const folder = join(window.projectFolder, "assets/notes");
	// The handler is called directly, because dragging with the mouse would itself take the focus
	// away from the field.
	await editor.evaluate(({ layout }, folder) => layout.assets.handleMoveSelectedFilesTo(folder), folder);
	await window.keys("Delete", "7", "Enter");
	// The value is 7 only if Delete, the digit and Enter all arrived in the field. If the browser
	// took the focus after the move, Delete would be meant for files.
	expect(await field.inputValue()).toBe("7");
});

test("a field that is pressed when a file gets its new name has the keyboard after the click, beside the new path", async () => {
	const { window, browser } = await open("every-kind");
	const { keyboard, mouse } = window.page;
	await browser.browse("assets");
	await window.select("Birds");
	const inspector = window.page.getByTestId("inspector");
	const field = inspector.getByLabel("Capacity", { exact: true });
	// The inspector shows a picture with the path of the file that is about to be renamed, so it
	// has to be updated along with the name.
	await inspector.locator('img[src$="/wood.png"]').waitFor({ state: "attached" });
	await browser.cell("wood.png").click();
	await window.keys("F2");
	await browser.grid.getByLabel("Name", { exact: true }).fill("oak.png");
	await field.hover();
	// The button stays down until the inspector shows the new path. If the field were replaced by
	// a new element in between, press and release would hit different ones, and the click would
	// not reach the field.
	await mouse.down();
	await window.keys("Enter");
	await inspector.locator('img[src$="/oak.png"]').waitFor({ state: "attached" });
	await mouse.up();
	await keyboard.type("500");
	// The field holds exactly 500, so the click has selected the old number and typing replaced it
	// instead of adding to it.
	expect(await field.inputValue()).toBe("500");
});

test("a double click opens each kind where it belongs", async () => {
	// Quotes, percent sign, ampersand, dollar sign and spaces all mean something to a shell. The
	// path must reach the code editor as one argument, unchanged.
	const strange = `it's "50%" & $HOME.ts`;
	const { application, window, browser, folder } = await open("empty", {
		[`assets/${strange}`]: "",
		"assets/read.md": "# Title\n\n[site](https://x.org) <b>bold</b> [bad](file:///etc/passwd)\n\n```\ncode\n  here\n```\n",
		"assets/tone.wav": "",
		"assets/New GUI.gui": "{}",
	});
	// The extension is in upper case and has to count as an image nevertheless.
	await sharp({ create: { width: 30, height: 20, channels: 3, background: "red" } }).toFile(join(folder, "assets/RED.PNG"));
	const opened = (program: string) => {
		const path = join(application.folder, `opened-by-${program}`);
		// Gives false until the program has been called, so a poll can begin before there is a
		// file.
		return existsSync(path) && readFileSync(path, "utf8");
	};
	await browser.browse("assets");
	const inspector = window.page.getByTestId("inspector");

	// With another tab chosen first, the inspector has to come into view by the double click
	// alone.
	await window.click(window.page.getByRole("tab", { name: "Decal" }));
	await browser.cell("RED.PNG").dblclick();
	await inspector.getByText("30px").waitFor();
	await inspector.getByText("20px").waitFor();
	await browser.cell("read.md").dblclick();
	await inspector.getByRole("heading", { name: "Title" }).waitFor();
	// HTML within the text is shown as it was written, not turned into elements.
	await inspector.getByText("<b>bold</b>").waitFor();
	expect(await inspector.locator("pre").textContent()).toBe("code\n  here");
	await inspector.getByRole("link", { name: "bad" }).click();
	await inspector.getByRole("link", { name: "site" }).click();
	await expect.poll(() => opened("xdg-open")).toBe("1\nhttps://x.org/\n");
	await browser.cell("tone.wav").dblclick();
	await inspector.locator("audio").waitFor();

	await browser.cell(strange).dblclick();
	await expect.poll(() => opened("code")).toBe(`1\n${join(folder, "assets", strange)}\n`);

	await browser.cell("New GUI.gui").click();
	// Enter opens the selected cell as a double click would, and a GUI opens in a window of its
	// own.
	await window.keys("Enter");
	const gui = await application.window("secondary");
	await gui.sees("GUI Editor");
});

test("files are copied, moved, brought in, renamed and removed, and nothing is lost", async () => {
	const { application, window, browser, folder, trash } = await open("empty", {
		"assets/a.png": "a",
		"assets/b.png": "b",
		"assets/c.txt": "c",
		"assets/menu.gui": '{"uniqueId": 7}',
		"assets/sub/c.txt": "other",
		"assets/far/x": "",
		"src/main.ts": "",
	});
	const outside = join(application.folder, "outside");
	mkdirSync(join(outside, "pack"), { recursive: true });
	for (const [name, text] of Object.entries({ "a.png": "new a", "note.txt": "note", "pack/p.png": "p" })) {
		writeFileSync(join(outside, name), text);
	}
	const read = (path: string) => readFileSync(join(folder, path), "utf8");
	await browser.browse("assets");

	// Copy and paste.
	await browser.cell("a.png").click();
	await browser.cell("c.txt").click({ modifiers: ["Control"] });
	await browser.cell("menu.gui").click({ modifiers: ["Control"] });
	// The menu is opened on one of three selected cells, and Copy takes all three.
	await window.choose(browser.cell("a.png"), "Copy");
	await browser.cell("sub").dblclick();
	await browser.choose("Paste");
	for (const name of ["a.png", "menu.gui"]) {
		await browser.cell(name).waitFor();
	}
	// "sub" already had a c.txt. Pasting leaves it alone, while the other two files still arrive.
	expect(read("assets/sub/c.txt")).toBe("other");
	// With the same number it would replace the first one in scenes.
	expect(JSON.parse(read("assets/sub/menu.gui")).uniqueId).not.toBe(7);

	// Several onto a folder, and on to one of the tree. What has a namesake there stays.
	await browser.browse("assets");
	await browser.cell("b.png").click();
	await browser.cell("c.txt").click({ modifiers: ["Control"] });
	await window.drag(browser.cell("b.png"), browser.cell("sub"));
	await isThere(window, "assets/sub/b.png").toBe(true);
	// b.png was moved, c.txt wasn't: a namesake holds up its own file only, and the user is told.
	await window.sees("An asset could not be moved. See the console.");
	expect(read("assets/c.txt")).toBe("c");
	// "far" only becomes a row of the tree, and so a place to drop on, once "assets" is expanded.
	await browser.folder("assets").getByLabel("Expand").click();
	await window.drag(browser.cell("c.txt"), browser.folder("far"));
	await isThere(window, "assets/far/c.txt").toBe(true);
	// On a folder's icon as on its name.
	await browser.browse("assets", "far");
	await window.drag(browser.cell("c.txt"), browser.folder("assets").locator("svg").last());
	await isThere(window, "assets/c.txt").toBe(true);
	await browser.browse("assets");

	// From the system, by drop and by dialog.
	await browser.dropFiles(join(outside, "a.png"), join(outside, "pack"), join(outside, "gone.png"));
	// One of the three dropped paths doesn't exist, which must not keep the others from arriving.
	await isThere(window, "assets/pack/p.png").toBe(true);
	await expect.poll(() => read("assets/a.png")).toBe("new a");
	// In contrast to moving and pasting, bringing in a file from outside does replace a namesake,
	// and the former content goes to the trash.
	expect(readFileSync(join(trash, "a.png"), "utf8")).toBe("a");
	await browser.browse("src");
	const asked = application.dialogs.answerNext([join(outside, "a.png"), join(outside, "note.txt")]);
	await browser.panel.getByText("Import").click();
	expect(await asked).toContain("Import Files & Folders");
	await window.sees("You tried to import assets in a directory not located at least in the root");
	await window.click("Continue");
	await browser.cell("note.txt").waitFor();
	// "src" takes the text file but not the image, so a mixed choice is brought in partly.
	expect(existsSync(join(folder, "src/a.png"))).toBe(false);
	await browser.browse();
	// The promise isn't awaited, as the dialog's title was checked above. The answer still has to
	// be prepared before Import is clicked.
	void application.dialogs.answerNext([join(outside, "a.png")]);
	await browser.panel.getByText("Import").click();
	await window.click("Continue");
	await browser.cell("c.txt").waitFor(); // in "assets"

	// Names.
	await browser.browse("assets");
	await browser.choose("Create Directory");
	await browser.cell("New Folder").waitFor();
	expect(await browser.selected()).toEqual(["New Folder"]);
	// It is selected, and has the keys.
	await window.keys("F2");
	// A name with a path in it would take the folder out of "assets", so it is refused. The next
	// two attempts fail as well: a name that begins with a dot would be hidden, and "sub" is
	// taken.
	await browser.grid.getByLabel("Name", { exact: true }).fill("../out");
	await window.keys("Enter");
	await window.sees("Failed to rename the file or folder.");
	await browser.rename("New Folder", ".out");
	await window.sees('".out" is not a valid file name');
	await browser.rename("New Folder", "sub");
	await expect.poll(() => browser.names()).toContain("New Folder");
	await window.choose(browser.cell("a.png"), "Rename...");
	await browser.grid.getByLabel("Name", { exact: true }).waitFor();
	// The name is selected, and the keys are the field's.
	await window.page.keyboard.type("first");
	await window.keys("Enter");
	// Only "first" was typed: the extension is kept when the new name has none.
	await browser.cell("first.png").waitFor();
	await expect.poll(() => browser.selected()).toEqual(["first.png"]);
	await browser.cell("first.png").dblclick({ position: { x: 48, y: 84 } }); // on its name
	await browser.grid.getByLabel("Name", { exact: true }).fill("second");
	// Escape has to discard "second", or the cell would not be found under its former name.
	await window.keys("Escape");
	await browser.cell("first.png").waitFor();
	// The next file is chosen before the name of this one is everywhere.
	await browser.cell("first.png").dblclick({ position: { x: 48, y: 84 } }); // on its name
	await browser.grid.getByLabel("Name", { exact: true }).fill("third");
	await window.tells("Assets updated successfully", () => browser.cell("menu.gui").click());
	await browser.cell("third.png").waitFor();
	// The click that ends the typing also selects another file. The rename finishes later and must
	// not move the selection to third.png.
	expect(await browser.selected()).toEqual(["menu.gui"]);

	// Only what the user sees.
	await browser.cell("New Folder").click();
	await browser.cell("far").click({ modifiers: ["Control"] });
	// Both folders are selected, but "new" only matches one of them. Remove must not touch "far",
	// which the search now hides.
	await browser.panel.getByLabel("Search assets").fill("new");
	await window.choose(browser.cell("New Folder"), "Remove");
	await isThere(window, "assets/New Folder").toBe(false);
	expect(existsSync(join(folder, "assets/far"))).toBe(true);
	expect(readdirSync(trash)).toContain("New Folder");
	// Copying, moving and replacing must leave no temporary files behind; hidden names would
	// otherwise go unnoticed in the browser.
	expect(readdirSync(join(folder, "assets")).filter((name) => name.startsWith("."))).toEqual([".assets-cache.json", ".gitkeep"]);
	expect(await window.page.getByText("Updating assets links...").count()).toBe(0);
});

test("copy and paste apply to files while the focus is among them, by key and by menu", async () => {
	const { window, browser, trash } = await open("every-kind", { "assets/a.txt": "a", "assets/b.txt": "b", "assets/sub/c.txt": "c" });
	await window.select("Sphere");
	const { editor } = await Viewport.of(window);
	await browser.browse("assets");
	const search = browser.panel.getByLabel("Search assets");
	await search.fill("t");
	await browser.cell("a.txt").click();
	await window.keys("Control+v", "Control+c"); // there was nothing to paste
	// The focus was on a cell, so the keys must not have changed the text of the search field.
	expect(await search.inputValue()).toBe("t");
	await search.fill("");
	await browser.cell("sub").dblclick();
	await browser.cell("c.txt").waitFor();
	// Sends the four presses at once, so the later ones arrive while the first paste may still be
	// running.
	const paste = () => Promise.all(Array.from({ length: 4 }, () => window.page.keyboard.press("Control+v"))); // held
	await paste();
	await browser.cell("a.txt").waitFor();
	await expect.poll(() => browser.selected()).toEqual(["a.txt"]);
	// Beside the original, the copy gets a name of its own.
	await window.keys("Control+c");
	await paste();
	await browser.cell("a 1.txt").waitFor();
	await expect.poll(() => browser.selected()).toEqual(["a 1.txt"]);
	// Two bursts of four presses made one copy each. If each press counted, there would be further
	// numbered names here.
	expect(await browser.names()).toEqual(["a 1.txt", "a.txt", "c.txt"]);
	await window.press(browser.cell("a 1.txt"), { button: "right" });
	await window.page.getByRole("menuitem", { name: "Remove", exact: true }).click();
	await browser.cell("a 1.txt").waitFor({ state: "detached" });
	// Clears the trash after the removal, so that the check below can tell whether anything else
	// was thrown away in the meantime.
	rmSync(trash, { recursive: true });

	await browser.folder("assets").click();
	await browser.cell("b.txt").click();
	await window.click("Edit", "Copy");
	await browser.cell("sub").dblclick();
	await browser.cell("c.txt").waitFor();
	await window.click("Edit", "Paste");
	await browser.cell("b.txt").waitFor();
	await window.click("Edit", "Select All");
	await expect.poll(() => browser.selected()).toEqual(["a.txt", "b.txt", "c.txt"]);
	await window.choose(browser.cell("a.txt"), "Copy");
	// All three files were selected when the menu was opened on a.txt, so three are copied.
	expect(await editor.evaluate(({ layout }) => layout.assets.copiedFiles.length)).toBe(3);
	const copies = window.page.getByTestId("graph").getByRole("treeitem", { name: "Sphere (Instanced Mesh)" });
	// Had one of the pastes above gone to the scene, the selected sphere would have copies by now.
	expect(await copies.count()).toBe(0);
	await window.click("Console");
	expect([await window.page.getByText(/^Copying/).count(), existsSync(trash)]).toEqual([0, false]);

	await window.select("Sphere");
	await window.click("Edit", "Copy");
	await window.click("Edit", "Paste");
	// With the focus in the scene tree, the same two menu entries copy the object instead of
	// files.
	await copies.waitFor();

	// Who brings the files to the front means them: one of them is still selected.
	await window.click("Assets Browser");
	// The panel marks that it has the keyboard. Pressing Delete before that could still reach the
	// scene, where the sphere is selected.
	await expect.poll(() => window.page.locator("[data-testid=assets-browser]").locator("..").getAttribute("data-keys")).toBe("here");
	const countMeshes = () => editor.evaluate(({ layout }) => layout.preview.scene!.meshes.length);
	const before = await countMeshes();
	await window.keys("Delete");
	expect(await countMeshes()).toBe(before);
});

test("scenes are added, opened, duplicated, and keep their work", async () => {
	const { window, browser, folder } = await open("every-kind");
	await window.sees("Scene loaded and editor is ready.");
	await browser.browse("assets");
	await window.select("Sphere");
	const viewport = await Viewport.of(window);
	await viewport.editor.evaluate(({ layout }) => {
		// Gives the scene unsaved work. The new name is looked for again after the scene was
		// saved, left and opened once more.
		layout.preview.scene!.getNodeByName("Sphere")!.name = "Edited";
	});

	await browser.choose("Add", "Scene");
	await window.page.getByPlaceholder("Value...").waitFor();
	// The field comes with a name filled in, which has to be selected so that typing replaces it.
	await window.keys("Control+a");
	await window.page.keyboard.type("Level");
	await window.keys("Enter");
	await window.click("Continue");
	// This answer concerns the scene that is being left: with it, "Edited" is written to
	// main.scene before Level.scene opens.
	await window.click("Save");
	const isOpen = (name: string) =>
		expect.poll(() => viewport.editor.evaluate(({ layout }) => layout.preview.loadedScenePath?.split("/").at(-1))).toBe(name);
	await isOpen("Level.scene");
	for (const name of ["ground", "box", "sun"]) {
		await window.page.getByRole("treeitem", { name, exact: true }).waitFor();
	}
	// Its objects are in view, wherever the user looked in the former scene.
	expect((await viewport.view()).position.map(Math.round)).toEqual([300, 250, -500]);
	// The gizmo was on the sphere of the former scene. Keeping it would hold on to a node that is
	// gone.
	expect(await viewport.editor.evaluate(({ layout }) => layout.preview.gizmo.attachedNode)).toBe(null);
	await window.save();
	// The mark of a new scene is dropped by the first save, or it would be treated as new each
	// time it is opened.
	expect(window.readJson("assets/Level.scene/config.json")).not.toHaveProperty("newScene");

	// A second double click asks nothing more.
	await browser.cell("main.scene").dblclick();
	// Dispatched as an event, because by now the question of the first double click may cover the
	// cell and a real click would be blocked.
	await browser.cell("main.scene").dispatchEvent("dblclick");
	await window.click("Continue");
	await window.click("Don't Save");
	await isOpen("main.scene");
	// Two questions would have been left if the second double click had asked as well; one of them
	// would still be open here.
	expect(await window.page.getByRole("alertdialog").count()).toBe(0);
	await window.page.getByRole("treeitem", { name: "Edited", exact: true }).waitFor();

	await window.choose(browser.cell("main.scene"), "Duplicate");
	await browser.cell("main 1.scene").waitFor();
	// The mark is set while the copy is closed, and has to be in its attributes.json after the
	// copy was opened and saved.
	await window.choose(browser.cell("main 1.scene"), "Do not export");
	await browser.cell("Level.scene").dblclick();
	await window.click("Continue");
	await window.click("Don't Save");
	await isOpen("Level.scene");
	await window.choose(browser.cell("Level.scene"), "Remove");
	// The scene that is open can't be removed, since saving it would need its folder.
	await window.page.getByText('"Level.scene" was not removed').waitFor();
	// With the original gone, the copy has to stand on its own: the vertices of "Ground" can only
	// come from the files of the duplicate.
	await window.choose(browser.cell("main.scene"), "Remove");
	await browser.cell("main 1.scene").dblclick();
	await window.click("Continue");
	await window.click("Don't Save");
	await isOpen("main 1.scene");
	expect(
		await viewport.editor.evaluate(({ layout }) => layout.preview.scene!.meshes.find(({ name }) => name === "Ground")!.getTotalVertices()),
	).toBeGreaterThan(0);
	await window.save();
	expect(window.readJson("assets/main 1.scene/attributes.json")).toEqual({ doNotExport: true });
	expect(existsSync(join(folder, "assets/main.scene"))).toBe(false);

	// Rows of the scene tree become files of their own.
	const ids = await viewport.editor.evaluate((editor) => {
		// The experimental features are switched on before the rows are dropped on the grid. The
		// ids are returned because the drop identifies its nodes by them.
		editor.setState({ enableExperimentalFeatures: true });
		return editor.layout.preview.scene!.meshes.filter(({ name }) => name === "Ground").map(({ id }) => id);
	});
	await window.drop(browser.grid, "graph/node", ...ids);
	await browser.cell("Ground.korvale").waitFor();
	await window.drop(browser.grid, "graph/node", ...ids);
	// The file exists since the first drop, so the second one has to ask before it overwrites.
	await window.sees('A scene named "Ground" already exists at this location. Do you want to overwrite it?');
	await window.click("Cancel");

	// What can't be saved stays open.
	rmSync(join(folder, "assets/main 1.scene"), { recursive: true });
	await browser.cell("Level.scene").dblclick();
	await window.click("Continue");
	// The folder of the open scene was just deleted, so saving fails. Going on to Level.scene
	// would then lose the work, which now exists only in memory.
	await window.click("Save");
	await window.sees("The scene stays open");
	await isOpen("main 1.scene");
});

test("assets are made from the menu, and editors of others join it", async () => {
	// Atlases come in two shapes, with frames as a list that holds file names or as an object with
	// names as keys. The tests use one of each.
	const atlas = (frames: unknown) => JSON.stringify({ frames, meta: { image: "atlas.png" } });
	const frame = (x: number) => ({ frame: { x, y: 0, w: 10, h: 10 } });
	// The script adds a box to the scene and refreshes the tree, as the box only gets a row there
	// with a refresh.
	const script = `
		import { MeshBuilder } from "korvale";
		export function main(editor) {
			MeshBuilder.CreateBox("From script", {}, editor.layout.preview.scene);
			editor.layout.graph.refresh();
		}`;
	const { window, browser, folder } = await open(
		"empty",
		{
			"assets/list.json": atlas([
				{ filename: "one", ...frame(0) },
				{ filename: "two", ...frame(10) },
			]),
			"assets/record.json": atlas({ three: frame(0) }),
			"assets/run.js": "export function main( {",
			"src/main.ts": "",
			"agentdata/mine.txt": "",
		},
		{ trust: true },
	);
	expect(await browser.names()).not.toContain("agentdata");
	// The folder isn't merely hidden in the list, it also has to disappear from the project folder
	// on disk.
	await isThere(window, "agentdata").toBe(false);
	// At 20 by 10 pixels the image holds exactly the two frames of 10 by 10, at x 0 and x 10.
	await sharp({ create: { width: 20, height: 10, channels: 3, background: "red" } }).toFile(join(folder, "assets/atlas.png"));
	await browser.browse("assets");

	for (const [name, count] of Object.entries({ "list.json": 2, "record.json": 1 })) {
		await browser.cell(name).getByRole("button").click();
		await window.sees("Spritesheet");
		await expect.poll(() => window.page.getByRole("dialog").getByRole("img").count()).toBe(count);
		await window.keys("Escape");
	}

	writeFileSync(join(folder, "assets/letter.stl"), letterAsStl(100));
	writeFileSync(join(folder, "assets/bad.glb"), "glTF?");
	await browser.panel.getByLabel("Refresh").click();
	await browser.cell("letter.stl").click();
	await browser.cell("bad.glb").click({ modifiers: ["Control"] });
	// Both selected files are converted. The damaged one has to fail with a message, leave no
	// output, and not hold up the letter.
	await window.choose(browser.cell("bad.glb"), "Convert to .korvale");
	await browser.cell("letter.stl.korvale").waitFor();
	expect(window.readJson<{ meshes: unknown[] }>("assets/letter.stl.korvale").meshes).toHaveLength(1);
	await window.sees("Failed to load the scene file.");
	expect(existsSync(join(folder, "assets/bad.glb.korvale"))).toBe(false);

	await window.choose(browser.cell("run.js"), "Run script...");
	await window.sees(/Failed to compile script: .*run\.js:1/s);
	writeFileSync(join(folder, "assets/run.js"), script);
	// The same path now has other content, and it has to be compiled anew instead of failing as
	// before.
	await window.choose(browser.cell("run.js"), "Run script...");
	await window.page.getByRole("treeitem", { name: "From script", exact: true }).waitFor();

	// Pairs the menu entries with the file that they make. The second GUI finds its name taken and
	// gets a number.
	const made: [items: string[], file: string][] = [
		[["PBR Material"], "New PBR Material.material"],
		[["Standard Material"], "New Standard Material.material"],
		[["Fullscreen GUI"], "New GUI.gui"],
		[["Fullscreen GUI"], "New GUI 1.gui"],
		[["Navmesh"], "New NavMesh.navmesh"],
	];
	const { editor } = await Viewport.of(window);
	// Counts what the scene holds. Making material and GUI files may need such objects for a
	// while, but none of them may stay in the open scene.
	const lists = () =>
		editor.evaluate(
			({
				layout: {
					preview: { scene },
				},
			}) => [scene!.materials, scene!.textures, scene!.layers].map(({ length }) => length),
		);
	const before = await lists();
	for (const [items, file] of made) {
		await browser.choose("Add", ...items);
		await expect.poll(() => browser.selected()).toEqual([file]);
	}
	expect(await lists()).toEqual(before);
	expect(window.readJson("assets/New NavMesh.navmesh/config.json")).toEqual({
		navMeshParameters: { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, keepIntermediates: true },
		staticMeshes: [],
		obstacleMeshes: [],
	});
	// Only the file name got the number; the name inside the file is still "New GUI".
	expect(window.readJson("assets/New GUI 1.gui")).toMatchObject({ name: "New GUI", guiType: "fullscreen", content: { root: {} } });
	for (let opened = 0; opened < 2; opened++) {
		await browser.cell("New NavMesh.navmesh").dblclick();
		await window.sees("NavMesh Editor");
	}
	// The second double click goes to the editor that is already open, so there is one tab, not
	// two.
	expect(await window.page.locator(".flexlayout__tab_button").filter({ hasText: "NavMesh Editor" }).count()).toBe(1);

	await window.choose(browser.cell("New PBR Material.material"), "Clone...");
	await window.page.getByPlaceholder("Value...").fill("Gold");
	await window.click("Continue");
	await browser.cell("Gold.material").waitFor();
	const [gold, source] = ["Gold", "New PBR Material"].map((name) => window.readJson(`assets/${name}.material`));
	expect(gold!["uniqueId"]).not.toBe(source!["uniqueId"]);
	// Apart from the name and the two identifiers, the clone has to equal its source. The
	// identifiers are set to 0 on both sides, and the line above checks that the numbers differ.
	expect({ ...gold, id: 0, uniqueId: 0 }).toEqual({ ...source, id: 0, uniqueId: 0, name: "Gold" });

	await window.choose(browser.cell("Gold.material"), "Clone...");
	// The proposed name is kept, which is that of the source itself. Writing it would replace
	// Gold.material, so a message appears instead.
	await window.click("Continue");
	await window.sees('A material with name ("Gold.material") already exists in the current folder.');
	await window.click("Continue");

	await browser.browse("src");
	await browser.choose("Add", "Class-based Script");
	await browser.choose("Add", "Function-based Script");
	// Both scripts begin with the same default name, so the second one is numbered rather than
	// written over the first.
	await browser.cell("new-script 1.ts").waitFor();
	expect(readFileSync(join(folder, "src/new-script.ts"), "utf8")).toContain("class MyScriptComponent");
});

test("an image that is overwritten shows on every object that uses it, and so does the next one", async () => {
	const { application, window, browser } = await open("every-kind");
	await window.sees("Scene loaded and editor is ready.");
	await browser.browse("assets");
	const viewport = await Viewport.of(window);
	const colors = () =>
		viewport.editor.evaluate(async ({ layout: { preview } }) => {
			// Several objects can have their own texture of the same file. The first pixel of each
			// is read as "r,g,b" and the set joins equal ones, so a single entry means that all of
			// them were updated.
			const textures = preview.scene!.textures.filter(({ name }) => name === "assets/wood.png");
			const pixels = await Promise.all(textures.map((texture) => texture.readPixels()));
			return [...new Set(pixels.map((values) => [...new Uint8Array(values!.buffer, 0, 3)].join()))];
		});
	const [x, , z] = await viewport.worldPosition("Ground");
	const seen = [];
	for (const [name, color] of Object.entries({ green: "0,255,0", blue: "0,0,255" })) {
		const file = join(application.folder, name, "wood.png");
		// Each image lies in a folder of its own, because both have to be named wood.png to
		// replace the one in the project.
		mkdirSync(dirname(file));
		await sharp({ create: { width: 4, height: 4, channels: 3, background: name === "green" ? "#00ff00" : "#0000ff" } }).toFile(file);
		await browser.dropFiles(file);
		await expect.poll(colors).toEqual([color]);
		await viewport.drawn(3);
		// The point is 100 units off the ground's origin on both axes, and its color is taken from
		// the drawn view, not from the texture.
		seen.push(await viewport.color([x - 100, 0, z - 100]));
	}
	const [green, blue] = seen;
	// Light changes the colors on screen, so the two views are compared with each other instead of
	// with exact values.
	expect(green![1]).toBeGreaterThan(blue![1]);
	expect(blue![2]).toBeGreaterThan(green![2]);

	// A damaged one takes nothing away from the scene.
	const damaged = join(application.folder, "wood.png");
	writeFileSync(damaged, "no picture");
	await browser.dropFiles(damaged);
	await window.sees(/The scene shows the previous version/);
	// The textures still hold the blue of the last valid image, although the file on disk is
	// damaged now.
	expect(await colors()).toEqual(["0,0,255"]);
});

test("the scene shows the pictures of a folder that is brought in, whether others lay there or were missing", async () => {
	const { application, window, browser } = await open("every-kind", { "assets/maps/note.txt": "" });
	await window.sees("Scene loaded and editor is ready.");
	const viewport = await Viewport.of(window);
	await browser.browse("assets");
	await window.drag(browser.cell("wood.png"), browser.cell("maps"));
	await browser.cell("wood.png").waitFor({ state: "detached" });
	const color = () =>
		viewport.editor.evaluate(async ({ layout: { preview } }) => {
			// Moving the file changed the name of the texture, too: it is looked up by the new
			// path below "maps".
			const texture = preview.scene!.textures.find(({ name }) => name === "assets/maps/wood.png");
			return new Uint8Array((await texture!.readPixels())!.buffer, 0, 3).join();
		});
	const brought = join(application.folder, "maps");
	mkdirSync(brought);
	// Writes an image of one color into a folder outside the project and drops that folder as a
	// whole.
	const bringIn = async (background: string) => {
		await sharp({ create: { width: 4, height: 4, channels: 3, background } }).toFile(join(brought, "wood.png"));
		await browser.dropFiles(brought);
	};
	await bringIn("#00ff00");
	await expect.poll(color).toBe("0,255,0");
	// The folder that is dropped joins the existing "maps": it replaces wood.png but keeps the
	// note, which only lay in the project.
	expect(existsSync(join(window.projectFolder, "assets/maps/note.txt"))).toBe(true);
	await window.choose(browser.cell("maps"), "Remove");
	await browser.cell("maps").waitFor({ state: "detached" });
	// The image was missing in the meantime, yet the scene kept its texture. When a file appears
	// at that path again, the texture has to take it up and turn blue.
	await bringIn("#0000ff");
	await expect.poll(color).toBe("0,0,255");
});
