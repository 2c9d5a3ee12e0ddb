import { expect, test } from "vitest";
import { openTestPage } from "../../../../tests/support/test-page.ts";

test.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name: a sprite map shows its tiles in their cells and layers, and every change of them", async ({ webgpu }) => {
	const page = await openTestPage<typeof import("./spriteMap.page.ts")>("packages/korvale/src/sprites/spriteMap.page.ts");
	if (await page.call("open", webgpu)) {
		expect(await page.call("showTiles")).toEqual([
			["......GG", "RR......"],
			["......GG", "WR......"],
			["..BB....", "W......."],
			["........", "Y......."],
			["........", "........"],
		]);
	}
	await page.close();
});
