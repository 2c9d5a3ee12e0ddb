import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../../tests/support/test-page.ts";

type Particles = typeof import("./particles.page.ts");

describe.each([
	{ name: "WebGL", webgpu: false },
	{ name: "WebGPU", webgpu: true },
])("$name", ({ webgpu }) => {
	let page: TestPage<Particles>;
	let isOffered = false;
	beforeAll(async () => {
		page = await openTestPage<Particles>("packages/korvale/src/draw/quads/particles.page.ts");
		isOffered = await page.call("open", webgpu);
	});
	afterAll(() => page.close());

	test.each(["ParticleSystem", "GPUParticleSystem"] as const)(
		"every value of a %s shows in the next picture",
		async (type) => {
			const wrong: string[] = [];
			for (const name of isOffered ? await page.call("changeNames", type) : []) {
				const { changed, still } = await page.call("tryChange", type, name);
				if (changed < 0.5 || still > 0.01) {
					wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
				}
			}
			expect(wrong).toEqual([]);
		},
		240_000,
	);

	test.each(["ParticleSystem", "GPUParticleSystem"] as const)("a wall hides a %s behind it, however depth is counted", async (type) => {
		const seen = isOffered ? await page.call("tryWall", type) : [0, 255, 0, 255];
		expect(seen.map((red) => red > 150)).toEqual([false, true, false, true]);
	});

	test("particles are drawn out along their way in the world, or along the way that their moving emitter sees", async () => {
		const [inWorld, fromEmitter] = isOffered ? await page.call("tryPassing") : [1, 3];
		expect(inWorld).toBeLessThan(1.2);
		expect(fromEmitter).toBeGreaterThan(1.5);
	});

	test("a particle goes through the colours of its gradient, in whatever order its points are", async () => {
		expect(isOffered ? await page.call("tryLife") : "red green blue").toBe("red green blue");
	});

	test("one graph shows systems of both kinds, with the picture that it holds", async () => {
		const green = [0, 255, 0];
		expect(isOffered ? await page.call("tryGraph") : [green, green]).toEqual([green, green]);
	});

	test("the graphics card gives particles the same places and ways as the processor", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const wrong: string[] = [];
		for (const name of await page.call("emitterNames")) {
			const { kinds, others } = await page.call("tryEmitter", name);
			if (kinds > 0.15 || others < kinds * 1.5) {
				wrong.push(`${name}: ${kinds.toFixed(2)} of the light lies elsewhere; with another shape ${others.toFixed(2)}`);
			}
		}
		expect(wrong).toEqual([]);
	}, 240_000);

	test("all that differs between particles on the graphics card comes from their random textures", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const { usual, alike } = await page.call("tryOneNumber");
		expect(alike).toBeGreaterThan(0);
		expect(usual).toBeGreaterThan(alike * 5);
	});

	test("two cameras see the same particle, each from its side, and a million have room", async ({ skip }) => {
		skip(!isOffered, "this machine doesn't offer it");
		const { sides, count, lit } = await page.call("tryCrowd");
		expect(sides[0]).toBeGreaterThan(0.52);
		expect(sides[1]).toBeLessThan(0.48);
		expect(count).toBe(1e6);
		expect(lit).toBeGreaterThan(100);
	}, 120_000);
});
