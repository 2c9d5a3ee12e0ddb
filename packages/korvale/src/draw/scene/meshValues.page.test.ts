/*
 * Walks two meshes past a hundred lights in a page; the highest entry stays low only if freed ones
 * are reused.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

test("meshes that move from light to light leave no values behind", async () => {
	const page = await openTestPage<typeof import("./meshValues.page.ts")>("packages/korvale/src/draw/scene/meshValues.page.ts");
	expect(await page.call("walkPastLights")).toBeLessThan(4);
	await page.close();
});
