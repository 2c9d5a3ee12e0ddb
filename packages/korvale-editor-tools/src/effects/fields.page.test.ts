/*
 * Calls functions of a page module in one test page that the tests share, and compares what they
 * return. The first two tests collect field names per effect and record only non-empty lists, so a
 * failed comparison shows which fields of which effect are at fault.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./fields.page.ts")>;

beforeAll(async () => {
	page = await openTestPage("packages/korvale-editor-tools/src/effects/fields.page.ts");
});
afterAll(() => page.close());

test("every value of every effect changes the image", async () => {
	const silent: Record<string, string[]> = {};
	for (const kind of await page.call("listKinds")) {
		const values = await page.call("findSilentValues", kind);
		if (values.length > 0) {
			silent[kind] = values;
		}
	}
	expect(silent).toEqual({});
}, 300_000);

test("after any value that a field lets through, the previous image comes back", async () => {
	const lasting: Record<string, string[]> = {};
	// listKinds leaves this effect out, so it is added by hand.
	for (const kind of [...(await page.call("listKinds")), "SSRRenderingPipeline"]) {
		const values = await page.call("tryWildValues", kind);
		if (values.length > 0) {
			lasting[kind] = values;
		}
	}
	expect(lasting).toEqual({});
}, 300_000);

test("switching cameras and all effects for long leaves nothing behind", async () => {
	const { early, late } = await page.call("workLong");
	// Counts after round 2 must equal those after round 20.
	expect(late).toEqual(early);
}, 120_000);
