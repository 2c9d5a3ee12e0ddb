/*
 * Runs the scenes of the page module and judges the plain values that they return. Each test names
 * an exported function, and the type import lets the compiler check these names. Most numbers say
 * how far two images differ: a low upper limit asks for likeness, a lower limit for a visible
 * change.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

describeImages<typeof import("./blocks.page.ts")>("packages/korvale/src/materials/nodes/blocks.page.ts", ({ call, imageTest }) => {
	imageTest("positions, directions, matrices and functions give their values, in the world as scripts know it", async () => {
		expect(await call("findWrong")).toEqual([]);
	});

	imageTest("a block for fog replaces the surface's own, unless nothing is connected to it", async () => {
		// The last graph halves the colour after its fog, while the surface's own fog would come
		// after the halving, so that image must differ.
		const [atEnd, unconnected, before] = await call("compareFogs");
		expect([atEnd, unconnected]).toEqual([0, 0]);
		expect(before).toBeGreaterThan(2);
	});

	imageTest("several blocks of lights each have their own colour", async () => {
		expect(await call("compareLit")).toBeLessThan(0.5);
	});

	imageTest("metal, plastic and diffuse parts of one surface are each lit as if they were alone", async () => {
		for (const difference of await call("compareThirds")) {
			expect(difference).toBeLessThan(0.5);
		}
	});

	imageTest("environment maps are reflected as in polished metal, and things behind the surface show through it", async () => {
		expect(await call("compareReflections")).toBeLessThan(1);
		// Both numbers tell how much the image changes when a box behind the ball is hidden, first
		// with refraction, then with a plain colour.
		const [through, solid] = await call("lookThrough");
		expect(through).toBeGreaterThan(solid! + 1);
	});

	imageTest("each texture is read as its texture says, whatever the shader has shown before", async () => {
		const [hard, even] = await call("countShades");
		// Counts the red values in the middle 32 pixels of a row: nearest filtering gives just
		// black and white, linear filtering a gradient.
		expect(hard).toBe(2);
		expect(even).toBeGreaterThan(10);
	});

	for (const invertY of [true, false]) {
		imageTest(`normal maps look as on a PBR material, whichever row of the image comes first (${invertY})`, async () => {
			expect(await call("compareNormalMaps", invertY)).toBeLessThan(0.3);
		});
	}

	imageTest("as many textures as a graph may have are drawn under a light, and a material that can't be drawn says so", async () => {
		expect(await call("showTextures", 13, false)).toEqual({ isSeen: true, failure: null });
		const { isSeen, failure } = await call("showTextures", 13, true);
		// With shadows, either outcome passes, as long as there is an error exactly when the wall
		// stays unseen.
		expect(failure === null).toBe(isSeen);
	});

	imageTest("vertices move in the world", async () => {
		// A ball of radius 1 scaled by 1.3 must match an unscaled one whose vertices move 0.3
		// along their normals: 1 + 0.3 = 1.3.
		expect(await call("compareMoved")).toBeLessThan(0.5);
	});
});
