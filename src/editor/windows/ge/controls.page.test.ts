/*
 * Runs editEveryControl in a test page and expects an empty record, since a control is listed
 * there when something went wrong.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./controls.page.tsx")>;

beforeAll(async () => {
	page = await openTestPage("src/editor/windows/ge/controls.page.tsx");
});
afterAll(() => page.close());

test("every field of every control is edited, undone, redone and found in the file", async () => {
	expect(await page.call("editEveryControl")).toEqual({});
});
