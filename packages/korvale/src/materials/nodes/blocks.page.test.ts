import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../../tests/support/test-page.ts";

type Blocks = typeof import("./blocks.page.ts");

describe.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name", ({ webgpu }) => {
	let page: TestPage<Blocks>;
	let isOffered = false;
	beforeAll(async () => {
		page = await openTestPage<Blocks>("packages/korvale/src/materials/nodes/blocks.page.ts");
		isOffered = await page.call("open", webgpu);
	});
	afterAll(() => page.close());

	test("places, directions, matrices and functions give their values, in the world as scripts know it", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("findWrong")).toEqual([]);
	}, 120_000);

	test("a block for fog takes the place of the surface's own, unless nothing is connected to it", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const [atEnd, unconnected, before] = await page.call("compareFogs");
		expect([atEnd, unconnected]).toEqual([0, 0]);
		expect(before).toBeGreaterThan(2);
	});

	test("several blocks of lights each have their own colour", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("compareLit")).toBeLessThan(0.5);
	});

	test("metal, plastic and matt parts of one surface are each lit as if they were alone", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		for (const difference of await page.call("compareThirds")) {
			expect(difference).toBeLessThan(0.5);
		}
	});

	test("surroundings are reflected as in polished metal, and things behind the surface show through it", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("compareReflections")).toBeLessThan(1);
		const [through, solid] = await page.call("lookThrough");
		expect(through).toBeGreaterThan(solid! + 1);
	});

	test("each picture is read as its texture says, whatever the shader has shown before", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const [hard, even] = await page.call("countShades");
		expect(hard).toBe(2);
		expect(even).toBeGreaterThan(10);
	});

	test.for([true, false])("bumps look as on a PBR material, whichever row of the picture comes first (%s)", async (invertY, { skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("compareBumps", invertY)).toBeLessThan(0.3);
	});

	test("corners move in the world", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		expect(await page.call("compareMoved")).toBeLessThan(0.5);
	});
});
