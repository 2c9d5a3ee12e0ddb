/*
 * Lets a single page compare the editor's painting with the scene's at three sizes, wide and tall;
 * each difference has to stay below 1.
 */
import { expect, test } from "vitest";
import { openTestPage } from "../../../../tests/support/test-page.ts";

test("a menu that is tried at another size looks as it will over a scene of that size", async () => {
	const page = await openTestPage<typeof import("./sizes.page.ts")>("src/editor/windows/ge/sizes.page.ts");
	for (const [width, height] of [
		[640, 360],
		[320, 240],
		[240, 480],
	] as const) {
		expect(await page.call("compareAt", width, height), `${width} × ${height}`).toBeLessThan(1);
	}
	await page.close();
});
