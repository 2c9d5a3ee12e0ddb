/*
 * Checks the default pipeline by rendered pixels. Each test calls a function of the page module by
 * name; that function builds a small scene, shoots it with different settings and returns a few
 * numbers or colours. The expectations compare these shots with each other or with loose limits
 * instead of stored images, so small differences in rendering don't matter.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../../tests/support/image-page.ts";

/**
 * Only a type, erased when compiled: it checks names and results of `call` without loading the
 * page module here.
 */
type Page = typeof import("./defaultPipeline.page.ts");

describeImages<Page>("packages/korvale/src/draw/effects/defaultPipeline/defaultPipeline.page.ts", ({ call, webgpu, imageTest }) => {
	imageTest("switched on, the pipeline changes nothing by itself", async () => {
		// The largest difference of a colour value, out of 255, counted in flat areas only.
		expect(await call("addNothing")).toBeLessThanOrEqual(1);
	});

	imageTest("exposure, contrast and four tone mappings change a bright image", async () => {
		const { plain, darker, brighter, flatter, steeper, ...tones } = await call("developRamp");
		expect(darker![0]).toBeLessThan(plain![0]);
		expect(brighter![0]).toBeGreaterThan(darker![0]);
		expect(flatter![0]).toBeLessThan(plain![0]);
		expect(steeper).not.toEqual(flatter);
		// `tones` holds the remaining four results. They are compared as strings because a set
		// tells arrays apart by identity, not by content.
		expect(new Set(Object.values(tones).map(String)).size).toBe(4);
	});

	imageTest("dithering breaks the bands of a dark ramp", async () => {
		const mixed = await call("dither");
		expect(mixed.without).toBe(0);
		// Out of 128 columns; without dithering, each column has one value from top to bottom.
		expect(mixed.with).toBeGreaterThan(60);
	});

	imageTest("lookup tables from .3dl files and images tint the image", async () => {
		const { plain, table, half, strip, otherDepth } = await call("grade");
		const [red, green, blue] = plain!;
		const isNear = (a: number[], b: number[]) => a.every((value, index) => Math.abs(value - b[index]!) <= 4);
		// The wall is [220, 120, 20], so swapping gives [20, 120, 220], half of it [120, 120, 120]
		// and the negative [35, 135, 235].
		expect(isNear(table!, [blue, green, red]), String(table)).toBe(true);
		expect(isNear(half!, [(red + blue) / 2, green, (red + blue) / 2]), String(half)).toBe(true);
		expect(isNear(strip!, [255 - red, 255 - green, 255 - blue]), String(strip)).toBe(true);
		expect(isNear(otherDepth!, strip!)).toBe(false);
	});

	imageTest("curves take the colour from one band of brightness alone", async () => {
		const { global, shadows, midtones, highlights } = await call("takeColorFromBands");
		// The values are red minus green in the dark, middle and bright part. The dark part starts
		// with a difference of about 21, so less than 6 means that its colour is gone.
		const isGrey = (colors: number[]) => colors.map((color) => Math.abs(color) < 6);
		expect(isGrey(global!)).toEqual([true, true, true]);
		expect(isGrey(shadows!)).toEqual([true, false, false]);
		expect(isGrey(midtones!)).toEqual([false, true, false]);
		expect(isGrey(highlights!)).toEqual([false, false, true]);
	});

	imageTest("what is bright blooms, what is emissive has a halo", async () => {
		const { none, bloom, wide, highThreshold, glowLayer } = await call("glow");
		expect(none).toEqual([0, 0, 0]);
		const [emissive, lit, dark] = bloom!;
		expect(emissive).toBeGreaterThan(10);
		expect(lit).toBeGreaterThan(10);
		expect(dark).toBeLessThan(lit! / 2);
		expect(wide).not.toEqual(bloom);
		// The threshold of 2 lies above anything in this scene.
		expect(highThreshold).toEqual([0, 0, 0]);
		expect(glowLayer![0]).toBeGreaterThan(10);
		expect(glowLayer![1]).toBeLessThan(glowLayer![0]! / 3);
	});

	imageTest("light has a halo, see-through or not, unless a wall or fog hides it", async () => {
		for (const alpha of [0.8, 1]) {
			// Fog is complete at a distance of 1, well before the box.
			const { none, alone, hidden, fogged } = await call("hideGlow", alpha);
			expect(alone).toBeGreaterThan(20);
			expect({ none, hidden, fogged }).toEqual({ none: 0, hidden: 0, fogged: 0 });
		}
	});

	imageTest("an edge gains contrast; grains only move when they are animated", async () => {
		const { plain, sharpened, still, noise, moving } = await call("sharpenAndGrain");
		expect(sharpened).toBeGreaterThan(plain + 10);
		expect(noise).toBeGreaterThan(8);
		// Two shots with equal settings, each with a new pipeline, must match exactly.
		expect(still).toBe(0);
		expect(moving).toBeGreaterThan(8);
	});

	imageTest("the post at the focus distance is sharp, those before and behind it aren't", async () => {
		const { middle, near, smallHole } = await call("focus");
		// Posts stand 2, 5 and 17 units away, in this order. A focus distance of 5000 means 5
		// units, and `near` uses 2000.
		expect(middle![1]).toBeGreaterThan(200);
		expect(middle![0]).toBeLessThan(150);
		expect(middle![2]).toBeLessThan(150);
		expect(near![0]).toBeGreaterThan(200);
		expect(near![2]).toBeLessThan(150);
		expect(Math.min(...smallHole!)).toBeGreaterThan(Math.min(...middle!));
	});

	imageTest("the corners take the vignette's colour; fringes grow from the centre and go along their direction", async () => {
		const { middle, corner, none, outwards, even, upwards } = await call("bendAndDarken");
		expect(middle).toEqual([255, 255, 255]);
		expect(corner[0]).toBe(255);
		expect(corner[1]).toBeLessThan(80);
		// Counts of fringed pixels at the left and the right line; the right one is farther from
		// the centre.
		expect(none).toEqual([0, 0]);
		expect(outwards[1]).toBeGreaterThan(outwards[0]!);
		expect(even[0]).toBeGreaterThan(0);
		expect(Math.abs(even[0]! - even[1]!)).toBeLessThanOrEqual(2);
		// A vertical shift moves red and blue along the upright lines, so the middle row shows no
		// fringe.
		expect(upwards).toEqual([0, 0]);
	});

	imageTest("a slanted edge is smooth at once", async () => {
		const { rough, smooth, sampled } = await call("smoothEdges");
		expect(smooth).toBeGreaterThan(rough + 50);
		// Effects can't read multisampled depth on WebGPU, so more samples are only expected to
		// help on WebGL.
		if (!webgpu) {
			expect(sampled).toBeGreaterThan(rough + 50);
		}
	});

	imageTest("after any value that a field lets through, the image comes back", async () => {
		// Lists the fields after which the image differed at all once the old value was back.
		expect(await call("tryWildValues")).toEqual([]);
	});
});
