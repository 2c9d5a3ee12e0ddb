import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../../tests/support/test-page.ts";

type Sprites = typeof import("./sprites.page.ts");

const [green, blue, black, white] = [
	[0, 255, 0],
	[0, 0, 255],
	[0, 0, 0],
	[255, 255, 255],
];

describe.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name", ({ webgpu }) => {
	let page: TestPage<Sprites>;
	let isOffered = false;
	beforeAll(async () => {
		page = await openTestPage<Sprites>("packages/korvale/src/draw/quads/sprites.page.ts");
		isOffered = await page.call("open", webgpu);
	});
	afterAll(() => page.close());

	test("a sprite shows its cell of the sheet, the right way up", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("showCells")).toEqual({ seen: [green, blue, black, blue], corners: ["topLeft", "topRight", "bottomLeft"] });
	});

	test("every value shows in the next picture", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const wrong: string[] = [];
		for (const name of await page.call("changeNames")) {
			const { changed, still } = await page.call("tryChange", name);
			if (changed < 0.5 || still > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
			}
		}
		expect(wrong).toEqual([]);
	}, 240_000);

	test("eleven ways of blending give ten pictures, since two are the same", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const seen = await page.call("showBlendModes");
		expect(Object.keys(seen)).toHaveLength(11);
		expect(new Set(Object.values(seen)).size, JSON.stringify(seen)).toBe(10);
	});

	test("what stands in front hides what is behind, for the eye and for a click", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("tryDepth")).toEqual({ seen: [white, false, green, true], beside: false });
	});
});
