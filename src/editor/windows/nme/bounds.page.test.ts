/*
 * Opens one test page for all cases and checks what the block serializes after each step there.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./bounds.page.tsx")>;

beforeAll(async () => {
	page = await openTestPage("src/editor/windows/nme/bounds.page.tsx");
});
afterAll(() => page.close());

// The first bound keeps the value valid: the minimum for 0.5 is 0, and for -3 it is -3.
test.each([
	["Has a minimum", "min", 0.5, 0],
	["Has a minimum", "min", -3, -3],
	["Has a maximum", "max", 0.5, 1],
	["Has a maximum", "max", 8, 8],
] as const)('a value gets a bound, 0 as well, and loses it again: "%s", %s of %s', async (name, property, value, bound) => {
	expect(await page.call("switchBound", name, property, value)).toEqual([bound, undefined, bound]);
});
