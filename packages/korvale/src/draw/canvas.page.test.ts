/*
 * Draws to a canvas in a real browser page and reads the middle of a screenshot, so the tests see
 * what reaches the screen and not just what was rendered.
 */
import { expect, test } from "vitest";
import { readMiddle } from "../../../../tests/support/read-middle.ts";
import { openTestPage } from "../../../../tests/support/test-page.ts";

test("effects show on a WebGPU canvas, also below the editor's helpers", async ({ skip }) => {
	// Only so does a browser without a GPU bring WebGPU's frames to a canvas.
	const page = await openTestPage<typeof import("./canvas.page.ts")>("packages/korvale/src/draw/canvas.page.ts", {
		flags: ["--use-vulkan=swiftshader"],
	});
	try {
		skip(!(await page.call("showEffect")), "this machine doesn't offer it");
		const readValue = async () => (await readMiddle(await page.page.locator("canvas").screenshot()))[0]!;
		// White at an exposure of 0.25 is about 0.537 in sRGB, and 0.537 * 255 = 137. A precision
		// of -1 allows a difference of 5.
		await expect.poll(readValue).toBeCloseTo(137, -1);
	} finally {
		await page.close();
	}
});

test("a canvas keeps its image while only particles are computed", async () => {
	const page = await openTestPage<typeof import("./canvas.page.ts")>("packages/korvale/src/draw/canvas.page.ts");
	try {
		await page.call("compute");
		// The page behind is white, so a canvas that lost its image wouldn't read 0.
		expect((await readMiddle(await page.page.locator("canvas").screenshot()))[0]).toBe(0);
	} finally {
		await page.close();
	}
});
