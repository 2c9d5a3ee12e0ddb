/*
 * Opens the view in a page of its own and judges it by the colour in the middle of the canvas,
 * polling because loading and drawing take time.
 */
import { expect, test } from "vitest";
import { readMiddle } from "../../../tests/support/read-middle.ts";
import { openTestPage } from "../../../tests/support/test-page.ts";

test("a preview shows what a paint program has made of its image, once the user comes back", async () => {
	const view = await openTestPage<typeof import("./scene-view.page.tsx")>("src/assets/viewers/scene-view.page.tsx");
	const readColor = async () => readMiddle(await view.page.locator("canvas").screenshot());
	await view.call("show", "/tests/fixtures/every-kind/assets/wood.png");
	// The view is transparent until the picture is drawn, so white means that nothing shows yet.
	await expect.poll(readColor).not.toEqual([255, 255, 255]);
	await view.call("paint", "blue");
	await expect.poll(readColor).toEqual([0, 0, 255]);
	await view.close();
});
