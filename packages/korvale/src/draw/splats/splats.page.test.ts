import { expect, test } from "vitest";
import { openTestPage } from "../../../../../tests/support/test-page.ts";

type Splats = typeof import("./splats.page.ts");

const expected: Record<string, string> = {
	"a spot": "r---",
	"one in front of another": "g---",
	"the same from behind": "r---",
	"within one capture": "g---",
	"the nearest of thousands": "g---",
	"long, leaning to the right": "r--r",
	"long, turned by its part": "r--r",
	"behind a mesh": "bbbb",
	"in front of a mesh": "rbbb",
	"green from the front": "g---",
	"red from behind": "r---",
	"red from behind, turned by its part": "r---",
	"switched off": "----",
	"taken out": "----",
};

test.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])(
	"$name: captures stand where they are, and cover each other and meshes from all sides",
	async ({ webgpu }) => {
		const page = await openTestPage<Splats>("packages/korvale/src/draw/splats/splats.page.ts");
		if (await page.call("open", webgpu)) {
			const seen: Record<string, string> = {};
			for (const name of await page.call("caseNames")) {
				seen[name] = await page.call("look", name);
			}
			expect(seen).toEqual(expected);
			const textures = await page.call("countTextures");
			await page.call("look", "green from the front");
			expect(await page.call("countTextures"), "what an ended scene leaves on the graphics card").toBe(textures);
		}
		await page.close();
	},
	120_000,
);
