/*
 * Drives the inspector's fields in a real browser page and compares what they show with what the
 * edited object holds. One page is opened for all tests, so many of them undo their changes: later
 * ones rely on starting values, such as an intensity of 1. The tests distinguish a value that is
 * written while an edit goes on from the undo entry that is made when it ends. Whatever the page
 * does with a delay, such as locking the pointer or showing fields again, is polled for.
 */
import { basename } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";

/**
 * Only the type is taken from the module, so nothing of the gallery runs in the test process; the
 * page gets it by its path.
 */
type Gallery = typeof import("../../ui/gallery/gallery.page.tsx");

let gallery: TestPage<Gallery>;

beforeAll(async () => {
	gallery = await openTestPage<Gallery>("src/ui/gallery/gallery.page.tsx", { width: 1600, height: 1000 });
	await gallery.call("showGallery");
	// The page counts as ready when this field is there, since the tests measure and click fields
	// at once.
	await gallery.page.getByLabel("Intensity", { exact: true }).waitFor();
});
afterAll(() => gallery.close());

beforeEach(async () => {
	// The tests compare absolute numbers of undo entries, so each has to start from none.
	await gallery.call("clearUndoRedo");
	// The fields are still being shown again after the last undo.
	await gallery.page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
});

const countEntries = () => gallery.call("countUndoEntries");

/**
 * Names contain one another, as "Albedo" and "Albedo settings" do, so a partial match could find
 * several elements.
 */
const field = (name: string) => gallery.page.getByLabel(name, { exact: true });
/**
 * The type is only asserted: the caller has to name the one that the property really has.
 */
const read = async <T>(name: string) => (await gallery.call("readLight"))[name] as T;

/**
 * Presses in the middle of a field and then moves sideways by each number in turn, so 10 and 15
 * end 25 pixels to the right. The button stays down, which lets a test look at the drag while it
 * lasts; the caller has to release it. A move of 0 gives a press without a drag.
 */
async function drag(name: string, ...moves: number[]) {
	const { mouse } = gallery.page;
	const box = (await field(name).boundingBox())!;
	let x = box.x + box.width / 2;
	await mouse.move(x, box.y + box.height / 2);
	await mouse.down();
	for (const pixels of moves) {
		x += pixels;
		await mouse.move(x, box.y + box.height / 2);
	}
}

test("an expression is stored while it is typed; one undo entry brings the old value back into object and field", async () => {
	const { keyboard } = gallery.page;
	await field("Intensity").click();
	// The click must have selected the old text: typed behind the old 1, this would read "12 + 4"
	// and give 16.
	await keyboard.type("2 + 4");
	expect(await read("intensity")).toBe(6);
	// The object already holds 6, but the edit is still open and so has no entry yet.
	expect(await countEntries()).toBe(0);
	await keyboard.press("Enter");
	expect(await countEntries()).toBe(1);
	// A commit leaves the expression as it was typed. After undo and redo, the field shows the
	// plain number instead.
	expect(await field("Intensity").inputValue()).toBe("2 + 4");
	await gallery.call("undo");
	expect(await read("intensity")).toBe(1);
	await expect.poll(() => field("Intensity").inputValue()).toBe("1");
	await gallery.call("redo");
	await expect.poll(() => field("Intensity").inputValue()).toBe("6");
});

test("in a narrow panel the label of a colour stands above its numbers", async () => {
	const label = gallery.page.getByText("Diffuse", { exact: true });
	// The element that the row's width queries refer to. Resizing it alone spares the other tests
	// a change of the window.
	const section = label.locator("xpath=ancestor::*[contains(@class, '@container')]");
	const isAbove = async () => {
		const [text, number] = [(await label.boundingBox())!, (await field("Diffuse r").boundingBox())!];
		return text.y + text.height <= number.y;
	};
	// The stacked layout applies below Tailwind's xs, which is 20rem or 320 pixels at the usual
	// font size. So 320 is the first width at which label and numbers stand side by side.
	for (const [width, expected] of [
		["200px", true],
		["320px", false],
	] as const) {
		await section.evaluate((element, width) => void ((element as HTMLElement).style.width = width), width);
		expect(await isAbove()).toBe(expected);
	}
	// The page is shared, so the width mustn't stay for the tests that follow.
	await section.evaluate((element) => element.removeAttribute("style"));
});

test("dragging locks the pointer, writes on every move and makes one undo entry", async () => {
	const start = await read<number>("intensity");
	await drag("Intensity", 10, 15);
	// Browsers grant a pointer lock with a delay, and release it with one too, so both are polled
	// for.
	await expect.poll(() => gallery.page.evaluate(() => document.pointerLockElement?.getAttribute("aria-label"))).toBe("Intensity");
	// The moves add up to 25 pixels, and at 0.01 for each the value rises by 0.25.
	expect(await read("intensity")).toBeCloseTo(start + 0.25, 10);
	await gallery.page.mouse.up();
	await expect.poll(() => gallery.page.evaluate(() => document.pointerLockElement)).toBeNull();
	expect(await countEntries()).toBe(1);
	await gallery.call("undo");
	expect(await read("intensity")).toBe(start);
});

test("while a colour is dragged, its number and swatch look as they do afterwards", async () => {
	const { page } = gallery;
	const start = (await field("Diffuse r").boundingBox())!;
	const end = (await field("Diffuse picker").boundingBox())!;
	// Within the borders, which tell of the pointer.
	const inside = async ({ x, y, width, height }: typeof start) => {
		// Whole pixels that stay inside the box: one that begins at 10.4 and is 60.8 wide ends at
		// 71.2, and its clip runs from 13 to 68.
		const clip = { x: Math.ceil(x) + 2, y: Math.ceil(y) + 2, width: Math.floor(width) - 5, height: Math.floor(height) - 5 };
		// Without alpha and compression there are three bytes for each pixel, so two pictures of
		// the same size can be compared byte by byte.
		return sharp(await page.screenshot({ clip }))
			.removeAlpha()
			.raw()
			.toBuffer();
	};
	const look = async () => Buffer.concat([await inside(start), await inside(end)]);
	// Letters may begin at another fraction of a pixel.
	const countDifferent = (one: Buffer, other: Buffer) => one.filter((value, index) => Math.abs(value - other[index]!) > 100).length;
	const before = await look();
	// At 0.01 for each pixel this lowers the number by 0.47, from 1 to the 0.53 that is expected
	// after the release.
	await drag("Diffuse r", -47);
	let during = before;
	// The drag layer only paints every 100 milliseconds, so the new look has to be waited for. The
	// assignment keeps the picture that passed, for the comparison after the release.
	await expect.poll(async () => countDifferent(before, (during = await look()))).toBeGreaterThan(100);
	await page.mouse.up();
	expect(await field("Diffuse r").inputValue()).toBe("0.53");
	// Now the real elements are visible again in place of the painted ones, and nearly all bytes
	// have to agree.
	await expect.poll(async () => countDifferent(during, await look())).toBeLessThan(30);
	await gallery.call("undo");
});

test("a panel that is built anew during a drag doesn't end it", async () => {
	const start = await read<number>("intensity");
	await drag("Intensity", 10);
	// The rebuild should come in the middle of a locked drag, not before the lock has been
	// granted.
	await expect.poll(() => gallery.page.evaluate(() => document.pointerLockElement !== null)).toBe(true);
	await gallery.call("showFieldsAgain");
	const box = (await field("Intensity").boundingBox())!;
	// The mouse takes absolute positions: the pointer goes from 10 to 30 pixels right of the
	// middle, so the whole drag adds 0.3 and not 0.4.
	await gallery.page.mouse.move(box.x + box.width / 2 + 30, box.y + 5);
	await gallery.page.mouse.up();
	expect(await read("intensity")).toBeCloseTo(start + 0.3, 10);
	// The rebuild neither ended the edit early nor split it in two.
	expect(await countEntries()).toBe(1);
	await gallery.call("undo");
	expect(await read("intensity")).toBe(start);
});

test("Escape takes a drag back", async () => {
	const start = await read<number>("intensity");
	await drag("Intensity", 40);
	// Without this check, a drag that never wrote anything would pass as one that was taken back.
	expect(await read("intensity")).not.toBe(start);
	await gallery.page.keyboard.press("Escape");
	await expect.poll(() => read("intensity")).toBe(start);
	// The button is still down after Escape, and its release must not commit what has been
	// cancelled.
	await gallery.page.mouse.up();
	expect(await countEntries()).toBe(0);
});

test("Escape forgets a press that hasn't become a drag", async () => {
	const { page } = gallery;
	const errors: Error[] = [];
	// Gathers errors that are thrown inside the page, so that the test can state at its end that
	// there were none.
	const note = (error: Error) => void errors.push(error);
	page.on("pageerror", note);
	// With a move of 0 the button is down but nothing has been dragged.
	await drag("Intensity", 0);
	await page.keyboard.press("Escape");
	await page.mouse.up();
	// An ordinary click shows whether something of the forgotten press was left behind.
	await field("Intensity").click();
	page.off("pageerror", note);
	expect(errors).toEqual([]);
	expect(await countEntries()).toBe(0);
});

test("degrees are shown, bounds hold, and leaving a refused text keeps the stored angle", async () => {
	const { keyboard } = gallery.page;
	expect(await field("Angle").inputValue()).toBe("45");
	await field("Angle").click();
	await keyboard.type("90");
	// The field shows degrees while the object holds radians, so 90 is stored as half of pi.
	expect(await read("angle")).toBe(Math.PI / 2);
	await keyboard.press("Tab");
	await field("Angle").click();
	await keyboard.type("200");
	await keyboard.press("Tab");
	// 200 is above the limit of 180, so the angle of the first edit stays, and the refused text
	// adds no entry to the one from before.
	expect(await read("angle")).toBe(Math.PI / 2);
	expect(await countEntries()).toBe(1);
	// It says what is allowed, in the unit that was typed.
	await gallery.page.getByRole("alert").getByText("0 to 180").waitFor();
});

test("arrow keys step, with Shift by ten; Escape forgets, leaving keeps", async () => {
	const { keyboard } = gallery.page;
	await field("Fraction").click();
	await keyboard.press("ArrowUp");
	await keyboard.press("Shift+ArrowUp");
	// One step of 0.01 and one of ten times that, from 0.25.
	expect(await read("fraction")).toBe(0.36);
	// Otherwise, the window would deselect what is being edited.
	await gallery.page.evaluate(() =>
		addEventListener("keydown", ({ defaultPrevented }) => (document.title = defaultPrevented ? "taken" : "free"), { once: true }),
	);
	await keyboard.press("Escape");
	// The listener leaves its answer in the page's title. "taken" means that the field had
	// prevented the default before the event reached the window.
	expect(await gallery.page.title()).toBe("taken");
	// Both steps belonged to one open edit, so Escape goes back to 0.25 at once.
	expect([await read("fraction"), await countEntries()]).toEqual([0.25, 0]);
	await field("Fraction").click();
	await keyboard.press("ArrowDown");
	// Moving the focus to another field ends the edit as Enter would, and so makes the entry.
	await field("Name").first().click();
	expect([await read("fraction"), await countEntries()]).toEqual([0.24, 1]);
});

test("each component of a vector makes its own entry, and Tab goes on to the next", async () => {
	const { keyboard } = gallery.page;
	await field("Position x").click();
	await keyboard.type("5");
	await keyboard.press("Tab");
	// Tab has to select the text of the next component, so that 7 replaces the 100 there.
	await keyboard.type("7");
	await keyboard.press("Enter");
	expect(await read("position")).toMatchObject({ x: 5, y: 7 });
	expect(await countEntries()).toBe(2);
	// Only the last entry is taken back: y returns to 100 while x keeps its 5.
	await gallery.call("undo");
	expect(await read("position")).toMatchObject({ x: 5, y: 100 });
	expect(await gallery.page.getByLabel(/^Quaternion/).count()).toBe(4);
});

test("a colour is picked with one undo entry, and showing it changed nothing", async () => {
	const { page } = gallery;
	// A channel of 2 is more than a hexadecimal colour can express. If the picker wrote back what
	// it shows, this value would be lost, so it is checked again at the end.
	expect(await read("glow")).toMatchObject({ r: 2 });
	const before = await read<{ r: number }>("diffuse");
	await field("Diffuse picker").click();
	const surface = (await page.locator(".react-colorful__saturation").boundingBox())!;
	await page.mouse.move(surface.x + 10, surface.y + 10);
	await page.mouse.down();
	await page.mouse.move(surface.x + 60, surface.y + 40, { steps: 4 });
	// The moves have already changed the object, but the entry waits for the release.
	expect(await countEntries()).toBe(0);
	const picked = await read<{ r: number }>("diffuse");
	expect(picked).not.toEqual(before);
	expect(Number(await page.locator('[aria-label="Diffuse r"]').inputValue())).toBeCloseTo(picked.r, 10);
	await page.mouse.up();
	expect(await countEntries()).toBe(1);
	// The release has committed the colour, so this Escape only closes the palette; it takes the
	// undo after it to bring the old colour back.
	await page.keyboard.press("Escape");
	await gallery.call("undo");
	expect(await read("diffuse")).toEqual(before);
	await field("Diffuse picker").click();
	// The surface isn't measured again: this relies on the palette opening in the same place.
	await page.mouse.click(surface.x + 90, surface.y + 20);
	await page.keyboard.press("Escape");
	expect(await read("diffuse")).not.toEqual(before);
	await gallery.call("undo");
	expect(await read("diffuse")).toEqual(before);
	expect(await read("glow")).toMatchObject({ r: 2 });
});

test("Escape takes a colour back that is being dragged, and the palette stays", async () => {
	const { page } = gallery;
	const before = await read("diffuse");
	await field("Diffuse picker").click();
	const surface = page.locator(".react-colorful__saturation");
	const { x, y } = (await surface.boundingBox())!;
	await page.mouse.move(x + 10, y + 10);
	await page.mouse.down();
	await page.mouse.move(x + 60, y + 40);
	expect(await read("diffuse")).not.toEqual(before);
	await page.keyboard.press("Escape");
	// The button is still held, so this move would pick a colour again if Escape had only restored
	// the value.
	await page.mouse.move(x + 80, y + 40);
	await page.mouse.up();
	expect([await read("diffuse"), await countEntries(), await surface.count()]).toEqual([before, 0, 1]);
	// With no drag left to take back, the same key now closes the palette.
	await page.keyboard.press("Escape");
	await expect.poll(() => surface.count()).toBe(0);
});

test("a text makes one entry when it is left, a switch one with each click", async () => {
	const { keyboard } = gallery.page;
	await field("Name").first().fill("Mars");
	await keyboard.press("Escape");
	expect([await read("name"), await countEntries()]).toEqual(["Sun", 0]);
	await field("Name").first().fill("Moon");
	expect([await read("name"), await countEntries()]).toEqual(["Moon", 0]);
	await keyboard.press("Enter");
	expect(await countEntries()).toBe(1);
	// A click on the label counts like one on the switch. Together they turn it off and on again,
	// which makes two entries after the one for the name.
	await gallery.page.getByText("Enabled", { exact: true }).click();
	await field("Enabled").click();
	expect([await read("enabled"), await countEntries()]).toEqual([true, 3]);
	// Force skips Playwright's wait for an element that can be used, so the click is really sent
	// to a switch that must not react.
	await field("Locked").click({ force: true });
	expect([await read("locked"), await countEntries()]).toEqual([false, 3]);
	for (let count = 0; count < 3; count++) {
		await gallery.call("undo");
	}
	expect(await read("name")).toBe("Sun");
});

test("the Enter that ends a word in Japanese doesn't leave the field", async () => {
	const name = field("Name").first();
	// Sends Enter to the focused input and tells whether the focus has gone. During composition
	// only the key's press carries the flag and its release doesn't, so a field that trusted the
	// release alone would be left at the end of a word.
	const isLeft = async (isComposing: boolean) => {
		await name.focus();
		return name.evaluate((input, isComposing) => {
			for (const type of ["keydown", "keyup"]) {
				// React listens at the root of the page, so an event that doesn't bubble would
				// never reach the field's handlers.
				input.dispatchEvent(new KeyboardEvent(type, { key: "Enter", bubbles: true, isComposing: isComposing && type === "keydown" }));
			}
			return document.activeElement !== input;
		}, isComposing);
	};
	expect([await isLeft(true), await isLeft(false)]).toEqual([false, true]);
});

test("a colour that doesn't exist isn't kept", async () => {
	// The order matters: "navy" is stored first, and the unknown name and the empty text must then
	// both fall back to it.
	for (const [typed, kept] of [
		["navy", "navy"],
		["bleu", "navy"],
		["", "navy"],
	] as const) {
		await field("Ink").fill(typed);
		await gallery.page.keyboard.press("Enter");
		expect(await read("ink")).toBe(kept);
	}
});

test("a slider moves live and commits when released", async () => {
	const { page } = gallery;
	const track = (await field("Contrast").boundingBox())!;
	await page.mouse.move(track.x + track.width / 2, track.y + track.height / 2);
	await page.mouse.down();
	await page.mouse.move(track.x + track.width - 2, track.y + track.height / 2, { steps: 3 });
	expect(await countEntries()).toBe(0);
	// The pointer stops two pixels before the end of the track, where the exact value depends on
	// the layout.
	expect(await read("contrast")).toBeGreaterThan(90);
	await page.mouse.up();
	expect(await countEntries()).toBe(1);
	await gallery.call("undo");
	expect(await read("contrast")).toBe(30);
});

test("a key that is held on a slider makes one undo entry", async () => {
	const { keyboard } = gallery.page;
	await field("Contrast").focus();
	// Pressing a key that is already down sends a repeated event, as a held key does. Five steps
	// of 1 lead from 30 to 35, and only the release ends the edit.
	for (let count = 0; count < 5; count++) {
		await keyboard.down("ArrowRight");
	}
	expect([await read("contrast"), await countEntries()]).toEqual([35, 0]);
	await keyboard.up("ArrowRight");
	expect(await countEntries()).toBe(1);
	await gallery.call("undo");
	expect(await read("contrast")).toBe(30);
});

test("Escape drops a conversion of an input method, not what was typed", async () => {
	const name = field("Name").first();
	await name.fill("hako");
	// An input method uses this key for itself and marks the event as composing. The field must
	// neither restore its text nor give up the focus.
	await name.evaluate((input) => input.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", isComposing: true, bubbles: true })));
	expect([await name.inputValue(), await name.evaluate((input) => input === document.activeElement)]).toEqual(["hako", true]);
	await gallery.page.keyboard.press("Escape");
	expect(await name.evaluate((input) => input === document.activeElement)).toBe(false);
});

test("a list writes the chosen value", async () => {
	await field("Kind").click();
	await gallery.page.getByRole("option", { name: "Directional" }).click();
	// The object gets the number that belongs to the entry, not the text that is shown.
	expect([await read("kind"), await countEntries()]).toEqual([3, 1]);
	await gallery.call("undo");
	await expect.poll(() => field("Kind").textContent()).toContain("Spot");
});

test("a list is opened, chosen from and left with keys alone", async () => {
	const { keyboard } = gallery.page;
	// Role and text in one, such as "option Spot", tell whether the focus is in the open list or
	// back on its button.
	const focused = () => gallery.page.evaluate(() => `${document.activeElement?.role} ${document.activeElement?.textContent}`);
	await field("Kind").focus();
	// Enter chooses and Escape gives up. Both rounds expect to open on Spot, so the choice of the
	// first is undone before the second.
	for (const [key, chosen] of [
		["Enter", "Directional"],
		["Escape", "Spot"],
	] as const) {
		await keyboard.press("Enter");
		await expect.poll(focused).toBe("option Spot");
		await keyboard.press("ArrowDown");
		await expect.poll(focused).toBe("option Directional");
		await keyboard.press(key);
		await expect.poll(focused).toBe(`combobox ${chosen}`);
		if (key === "Enter") {
			expect(await read("kind")).toBe(3);
			await gallery.call("undo");
			// The fields are made anew, and a focus that came before would be lost.
			await expect.poll(() => field("Kind").textContent()).toContain("Spot");
			await field("Kind").focus();
		}
	}
});

test("a list of 5,000 entries opens on the chosen one, is searched by keys and offers None", async () => {
	const { page } = gallery;
	const { keyboard } = page;
	await field("Target").click();
	await page.getByRole("option", { name: "Mesh 42" }).waitFor();
	// Only a small part of the entries is in the page at a time, whatever the length of the list.
	expect(await page.getByRole("option").count()).toBeLessThan(50);
	await keyboard.type("mesh 499");
	// The search finds "Mesh 499" first and then "Mesh 4990", so one step down leads to the longer
	// name.
	await keyboard.press("ArrowDown");
	await keyboard.press("Enter");
	expect([await read("target"), await countEntries()]).toEqual(["Mesh 4990", 1]);
	await field("Target").click();
	await keyboard.type("none");
	await keyboard.press("Enter");
	expect([await read("target"), await countEntries()]).toEqual([null, 2]);
	// The next choice is made in fields that have been built anew, while the two entries from
	// before have to stay usable.
	await gallery.call("showFieldsAgain");
	await field("Target").click();
	await keyboard.type("mesh 7");
	await keyboard.press("Enter");
	await gallery.call("undo");
	expect(await read("target")).toBeNull();
	// This reaches an entry that is older than the rebuild, and the new field has to follow it.
	await gallery.call("undo");
	await expect.poll(() => field("Target").textContent()).toBe("Mesh 4990");
});

test("the next key is captured, whichever it is, and a click elsewhere gives up", async () => {
	const { page } = gallery;
	const { keyboard } = page;
	const button = page.getByRole("button", { name: /^Forward/ });
	// Some of these keys usually do something themselves: Escape gives up and the space bar
	// presses a button. While a key is awaited, each is stored by its code instead. W comes last
	// because the check after the loop expects 87.
	for (const [key, code, name] of [
		["a", 65, "A"],
		["ArrowUp", 38, "Arrow Up"],
		["Escape", 27, "Escape"],
		["Backspace", 8, "Backspace"],
		["F2", 113, "F2"],
		[" ", 32, "Space"],
		["w", 87, "W"],
	] as const) {
		await button.click();
		await expect.poll(() => button.textContent()).toBe("Press a key...");
		await keyboard.press(key);
		expect(await read("key")).toBe(code);
		await expect.poll(() => button.textContent()).toBe(name);
	}
	await button.click();
	// A click elsewhere ends the waiting without a key, so the button shows the stored one again.
	await page.getByRole("heading", { name: "Widgets" }).click();
	await expect.poll(() => button.textContent()).toBe("W");
	expect(await read("key")).toBe(87);
});

test("in a popover, Escape first takes back what is typed, then closes it", async () => {
	const { page } = gallery;
	await page.getByRole("button", { name: "Fields in a popover" }).press("Enter");
	await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe("In a popover");
	const before = await read("intensity");
	await field("In a popover").fill("1234");
	await page.keyboard.press("Escape");
	expect(await read("intensity")).toBe(before);
	// The first Escape was used up by the field; only the next one may reach the popover.
	expect(await field("In a popover").count()).toBe(1);
	await page.keyboard.press("Escape");
	expect(await field("In a popover").count()).toBe(0);
});

test("a closed section holds nothing", async () => {
	const header = gallery.page.getByRole("button", { name: "Colours" });
	await header.click();
	// Hidden elements would be counted too, so none means that the fields are really gone from the
	// page.
	expect(await field("Diffuse r").count()).toBe(0);
	await header.click();
	expect(await field("Diffuse r").count()).toBe(1);
});

test("a panel that is built anew takes clicks at once", async () => {
	const { x, y, width, height } = (await field("Intensity").boundingBox())!;
	expect(await gallery.call("findAfterShowingAgain", x + width / 2, y + height / 2)).toBe("Intensity");
});

test("slots take what is dropped on them by its kind, and give it back", async () => {
	// Drops a list of paths or ids on a slot, as JSON under the given type. The transfer object
	// has to be made inside the page, where the event is dispatched.
	const drop = async (name: string, type: "assets" | "graph/node", ...dropped: string[]) => {
		const dataTransfer = await gallery.page.evaluateHandle(
			([type, text]) => {
				const transfer = new DataTransfer();
				transfer.setData(type!, text!);
				return transfer;
			},
			[type, JSON.stringify(dropped)],
		);
		await field(name).dispatchEvent("drop", { dataTransfer });
	};
	const links = () => gallery.call("readLinks");
	const white = await sharp({ create: { width: 1, height: 1, channels: 3, background: "white" } })
		.png()
		.toBuffer();
	// Small files, made here. The table lists the corners of a colour cube by the bits of the
	// index, so 5 gives "4095 0 4095". The sky has 4 by 2 pixels of 4 bytes each, hence 32.
	const images: Record<string, Buffer | string> = {
		"Wood.PNG": white,
		"warm.3dl": [
			"0 1023",
			...Array.from({ length: 8 }, (_, index) => [index & 4, index & 2, index & 1].map((on) => (on ? 4095 : 0)).join(" ")),
		].join("\n"),
		"sky.hdr": Buffer.concat([Buffer.from("#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 4\n"), Buffer.alloc(32, 128)]),
	};
	// Requests for assets are answered from these files by their name.
	await gallery.page.route("**/project/assets/*", (route) => route.fulfill({ body: images[basename(route.request().url())] }));
	await drop("Any file", "assets", "/project/assets/weapons/axe.json", "/project/assets/other.json");
	await drop("Node", "graph/node", "container");
	await drop("Node", "graph/node", "one", "crate");
	await drop("Sound", "graph/node", "crate");
	await drop("Sound", "graph/node", "wind");
	await drop("Particles", "graph/node", "wind");
	await drop("Particles", "graph/node", "fire");
	await drop("Any object", "graph/node", "lost");
	await drop("Albedo", "assets", "/project/assets/sky.env");
	await drop("Albedo", "assets", "/project/assets/Wood.PNG");
	await drop("Emissive", "assets", "/project/assets/Wood.PNG");
	await drop("Colour grading", "assets", "/project/assets/warm.3dl");
	await drop("Environment", "assets", "/project/assets/sky.hdr");
	await drop("Environment", "assets");
	const filled = {
		script: "assets/weapons/axe.json",
		material: "assets/wood.material",
		node: "One of many",
		sound: "Wind",
		particles: "Fire",
		any: "crate",
		removed: "long gone",
		albedo: "assets/Wood.PNG",
		glow: "1,1,1",
		colorGradingTexture: "assets/warm.3dl",
		environmentTexture: "assets/sky.hdr",
	};
	// The textures are loaded before they appear in the links, so the result has to be waited for.
	await expect.poll(links).toEqual(filled);
	// Eight of the fourteen drops are taken. The container, the crate on Sound, the wind on
	// Particles, the lost object, sky.env and the empty list are refused without an entry.
	expect(await countEntries()).toBe(8);
	// The property holds the id "crate"; the slot looks it up and shows the object's name.
	expect(await field("Any object").innerText()).toBe("Crate");
	expect(await field("Any file").innerText()).toBe("axe.json");

	// An id that no longer belongs to anything is still shown as a link, so that it can be
	// cleared.
	expect(await field("Removed object").innerText()).toBe("Not in the scene");
	await field("Clear Removed object").click();
	expect(await links()).toMatchObject({ removed: null });
	await gallery.call("undo");

	// The same file again changes nothing and makes no entry, so the ninth below comes from the
	// clearing alone.
	await drop("Any file", "assets", "/project/assets/weapons/axe.json");
	await field("Clear Emissive").click();
	// The texture had turned the glow from black to white, and clearing it takes that back in the
	// same entry.
	expect(await links()).toMatchObject({ glow: "0,0,0" });
	expect(await countEntries()).toBe(9);
	await gallery.call("undo");
	expect(await links()).toEqual(filled);
	for (let count = 0; count < 8; count++) {
		await gallery.call("undo");
	}
	expect(await links()).toMatchObject({ script: null, node: null, albedo: null, glow: "0,0,0", environmentTexture: null });

	await drop("Material", "assets", "/project/assets/Wood.PNG");
	await gallery.page.getByText("Only Material files (.material) are supported.").waitFor();
	await gallery.page.getByRole("alertdialog").getByRole("button").first().click();
	expect((await links()).material).toBe("assets/wood.material");

	const notice = gallery.page.getByText(/A flat picture gives no light/);
	await drop("Surroundings of a scene", "assets", "/project/assets/sky.hdr");
	// The drop has to be finished first: before that, a missing notice would prove nothing.
	await expect.poll(countEntries).toBe(1);
	expect(await notice.count()).toBe(0);
	await drop("Surroundings of a scene", "assets", "/project/assets/Wood.PNG");
	await notice.waitFor();
});

test("the size of a texture is one number for both directions, and undo brings both back", async () => {
	await gallery.call("wearMirroredTexture");
	await field("Size").first().fill("3");
	await field("Size").first().press("Enter");
	// The second direction keeps its sign, so 1 and -2 become 3 and -3 and the texture stays
	// mirrored.
	expect(await gallery.call("readScales")).toEqual([3, -3]);
	await gallery.call("undo");
	expect(await gallery.call("readScales")).toEqual([1, -2]);
});

/** What opens a layer, and the clicks beside it until one counts: some layers take the first. */
test.each([
	["Fields in a popover", 1],
	["Albedo settings", 1],
	["Target", 1],
	["Popover", 1],
	["Kind", 2],
	["Diffuse picker", 2],
	["Options", 2],
	["File", 2],
])('who clicks into a text beside the layer of "%s" types there', async (opener, clicks) => {
	const { page } = gallery;
	await gallery.call("wearMirroredTexture");
	await page.setViewportSize({ width: 1600, height: 3000 }); // so that nothing scrolls
	const text = page.getByLabel("Description", { exact: true });
	const { x, y } = (await text.boundingBox())!;
	// Elsewhere, this key removes the selected object.
	await page.evaluate(() => {
		const { keys } = Object.assign(window, { keys: [] as string[] });
		// Listening in the capture phase notes a key even if a handler further down stops it. Keys
		// that go to a text are left out.
		window.addEventListener("keydown", ({ key, target }) => (target as Element).matches("input, textarea") || keys.push(key), true);
	});
	await text.fill("");
	// An opener may be a labelled field, a button or an entry of a menu bar, so the three ways to
	// find it are joined into one.
	const [button, menu] = (["button", "menuitem"] as const).map((role) => page.getByRole(role, { name: opener, exact: true }));
	await field(opener).or(button!).or(menu!).click();
	await expect.poll(() => page.locator("[data-radix-popper-content-wrapper]").count()).toBe(1);
	// A layer hears of clicks beside it from the frame after its first one.
	await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(resolve)))));
	for (let click = 0; click < clicks; click++) {
		await page.mouse.click(x + 5, y + 5);
		await expect.poll(() => page.locator("[data-radix-popper-content-wrapper]").count()).toBe(0);
		// Menus let clicks through to the page a moment after they have gone.
		await expect.poll(() => page.evaluate(() => document.body.style.pointerEvents)).not.toBe("none");
	}
	await page.keyboard.type("abc");
	// The caret stands behind "abc", so the key changes nothing there; if the focus were
	// elsewhere, the listener would note it.
	await page.keyboard.press("Delete");
	expect(await text.inputValue()).toBe("abc");
	expect(await page.evaluate(() => (window as unknown as { keys: string[] }).keys)).toEqual([]);
});

test.each([
	['text="Inner"', "right"],
	['role=button[name="Options"]', "left"],
] as const)("who is already in a text when the menu of %s has closed stays there", async (opener, button) => {
	const { page } = gallery;
	const text = page.getByLabel("Description", { exact: true });
	await field("Intensity").focus(); // it would get the focus back
	await page.locator(opener).click({ button });
	await expect.poll(() => page.locator("[data-radix-popper-content-wrapper]").count()).toBe(1);
	// As a click does that comes while the page is busy closing the menu.
	const closed = await text.evaluateHandle((text) => ({
		done: new Promise<void>((resolve) =>
			new MutationObserver((_, observer) => {
				// The focus is set right when the menu has left the page. The 50 milliseconds
				// after it give the menu time to move the focus back, which is what must not
				// happen.
				if (!document.querySelector("[data-radix-popper-content-wrapper]")) {
					observer.disconnect();
					text.focus();
					setTimeout(resolve, 50);
				}
			}).observe(document.body, { childList: true }),
		),
	}));
	await page.keyboard.press("Escape");
	// The promise is wrapped in an object because evaluateHandle would wait for a bare one, and
	// Escape is only pressed after that call.
	await closed.evaluate(({ done }) => done);
	expect(await text.evaluate((text) => text === document.activeElement)).toBe(true);
});

test("the key for undo closes an open palette, and then reaches the page", async () => {
	const { page } = gallery;
	await page.evaluate(() => {
		const { undos } = Object.assign(window, { undos: [] as string[] });
		// An open modal layer of Radix sets this style to "none", so the noted value tells whether
		// the palette had let go of the page when the key arrived.
		window.addEventListener("keydown", ({ ctrlKey, key }) => ctrlKey && key === "z" && undos.push(document.body.style.pointerEvents));
	});
	await field("Diffuse picker").click();
	await page.getByRole("slider").first().waitFor();
	await page.keyboard.press("Control+z");
	const undos = () => page.evaluate(() => (window as unknown as { undos: string[] }).undos);
	await expect.poll(undos).toEqual([""]);
	expect(await page.locator("[data-radix-popper-content-wrapper]").count()).toBe(0);
});

test("a click on the next thumbnail opens its settings in place of those that are open", async () => {
	const { page } = gallery;
	await gallery.call("wearMirroredTexture");
	await page.getByRole("button", { name: "Albedo settings" }).click();
	// One click has to do both: close the settings that are open and open the other layer.
	await page.getByRole("button", { name: "Fields in a popover" }).click();
	await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe("In a popover");
	expect(await page.locator("[data-radix-popper-content-wrapper]").count()).toBe(1);
	await page.keyboard.press("Escape");
});
