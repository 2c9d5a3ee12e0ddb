/*
 * Runs the functions of the page module in a real browser page and compares what they return. One
 * page serves all tests, so they share its document; an empty result means that no fault was
 * found.
 */
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./rows.page.tsx")>;

beforeAll(async () => {
	page = await openTestPage("src/editor/layout/inspector/rows.page.tsx");
	const iron = await sharp({ create: { width: 1, height: 1, channels: 3, background: "grey" } })
		.png()
		.toBuffer();
	// Texture fields wait until a dropped image is read, so the request needs an answer that is a
	// real picture.
	await page.page.route("**/project/assets/iron.png", (route) => route.fulfill({ body: iron }));
});
afterAll(() => page.close());

test("every field of every inspector reaches the live object, is undone and redone", async () => {
	expect(await page.call("editEveryField")).toEqual({});
});

test("a search that finds nothing leaves nothing of any table", async () => {
	expect(await page.call("searchInVain")).toEqual([]);
});

test("a new kind of object only needs a table to be edited", async () => {
	const { faults, kite } = await page.call("editKite");
	expect(faults).toEqual([]);
	// The values follow from the edits: tail 3 becomes 4 and lift twice that, 8; y goes from 50 to
	// 51, and the string from 30 to 31.
	expect(kite).toMatchObject({ name: "Kite!", tail: 4, lift: 8, place: { x: 1, y: 51, z: 1 }, string: { length: 31 } });
});

test("a field that doesn't reach its object is found", async () => {
	expect(await page.call("editFrozenKite")).toEqual(["Tail (number, tail): no edit reached the object, which holds 3"]);
});

test("rows follow what they depend on, without losing the keyboard", async () => {
	await page.call("showKite");
	const field = (name: string) => page.page.getByLabel(name, { exact: true });
	expect(await field("Wind").count()).toBe(0);
	await field("Windy").focus();
	await page.page.keyboard.press("Space");
	await field("Wind").waitFor();
	expect(await field("Windy").evaluate((element) => element === document.activeElement)).toBe(true);
	// 20 is within the limit of 50 that `place.y` sets, and makes the lift 40.
	await field("Tail").fill("20");
	await field("Name").click();
	await page.page.getByText("40", { exact: true }).waitFor();
});
