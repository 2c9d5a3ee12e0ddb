/*
 * Holds the limits for the small scenes that the page module draws with screen effects: darkened
 * corners, reflections, motion blur and smoothing over time. Each test calls a page function by
 * name and gets back a few numbers or colours, not images. Several tests repeat for three kinds of
 * view, since the effects work from depth, which each kind stores differently.
 */
import { expect, test } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Effects = typeof import("./screenEffects.page.ts");

const views = [
	{ view: "perspective", look: {} },
	{ view: "orthographic", look: { isOrthographic: true } },
	{ view: "logarithmic depth", look: { hasLogarithmicDepth: true } },
];

describeImages<Effects>("packages/korvale/src/draw/effects/screenEffects.page.ts", ({ call, webgpu, imageTest }) => {
	for (const { view, look } of views) {
		imageTest(`the line where a box stands on the floor darkens, open floor and sky don't, nor what a pane shows (${view})`, async () => {
			const loss = await call("darkenCorners", look);
			expect(loss.foot).toBeGreaterThan(12);
			expect(Math.abs(loss.floor)).toBeLessThan(4);
			expect(Math.abs(loss.behindPane)).toBeLessThan(4);
			expect(loss.sky).toBe(0);
			// Both are exactly 0: the foot lies beyond a maxZ of 100, and in full fog foot and
			// floor have the same colour.
			expect([loss.beyond, loss.fogged]).toEqual([0, 0]);
			// The list names each row that has lost more than 1, so a failure shows where the
			// floor darkened.
			expect(await call("darkenWideFloor", look)).toEqual([]);
		});
	}

	for (const { view, look } of views) {
		imageTest(`a polished floor reflects a box upside down, from its foot on (${view})`, async () => {
			const { before, after } = await call("mirrorBox", look, "polished");
			// Without the effect the polished metal has nothing to mirror and is nearly black, so
			// any colour that comes later is a reflection.
			expect(Math.max(...before.foot, ...before.far)).toBeLessThan(20);
			// The box is red below and green above. Upside down, the red part lies next to the
			// foot and the green one farther towards the camera.
			expect(after.foot[0]).toBeGreaterThan(180);
			expect(after.foot[1]).toBeLessThan(40);
			expect(after.far[1]).toBeGreaterThan(150);
			expect(after.far[0]).toBeLessThan(80);
			expect(after.beside[0]).toBeLessThan(60);
		});
	}

	imageTest("a rough floor blurs what it reflects, plaster reflects nothing", async () => {
		const rough = await call("mirrorBox", {}, "rough");
		expect(rough.after.foot[0]).toBeGreaterThan(150);
		// This spot beside the box is dark on a polished floor; only a wide blur carries red to
		// it.
		expect(rough.after.beside[0]).toBeGreaterThan(rough.before.beside[0] + 60);
		const plaster = await call("mirrorBox", {}, "plaster");
		expect(plaster.after).toEqual(plaster.before);
	});

	imageTest("a polished floor reflects the sky, however large its box is", async () => {
		// These scale a box of 3000, so the sky measures from 30 to 3,000,000, nearer than the
		// floor's end and far beyond the camera's maxZ of 10,000.
		for (const size of [0.01, 1, 1000]) {
			const [before, after] = await call("mirrorSky", size);
			expect(Math.max(...before), `below a sky ${size} times as large`).toBeLessThan(20);
			expect(Math.min(...after), `below a sky ${size} times as large`).toBeGreaterThan(200);
		}
	});

	for (const mover of ["plain", "equal", "skinned", "morphed"] as const) {
		imageTest(`a flying box smears, what stands doesn't (${mover})`, async () => {
			const smeared = await call("smear", mover, true, {});
			expect(smeared.flying).toBeGreaterThan(4);
			expect(smeared).toMatchObject({ standing: 0, resting: 0 });
		});
	}

	imageTest("a moment that is accumulated over several frames keeps the velocity that has led to it", async () => {
		// The box goes to 25, 50, 50, 75 and 100: the third moment has no movement, the fourth a
		// shutter of 0.2, and the fifth a cut.
		const [first, second, resting, short, cut] = await call("smearMoments");
		expect(Math.min(first!, second!)).toBeGreaterThan(4);
		expect(resting).toBeLessThan(3);
		// A fifth of the way should smear about a fifth as wide; half leaves room for rounding to
		// whole pixels.
		expect(short).toBeLessThan(first! / 2);
		expect(cut).toBeLessThan(3);
	});

	imageTest("without the velocity of objects, only the camera's smears", async () => {
		// The box moves but the camera doesn't, so nothing at all may smear. In the next call the
		// camera moves, and the standing post smears too.
		expect(await call("smear", "equal", false, { hasLogarithmicDepth: true })).toEqual({ flying: 0, standing: 0, resting: 0 });
		const smeared = await call("smear", "plain", false, { isOrthographic: true }, true);
		expect(Math.min(smeared.flying, smeared.standing)).toBeGreaterThan(2);
		expect(smeared.resting).toBe(0);
	});

	for (const { view, look } of views) {
		imageTest(`a slanted line becomes smooth, and a box that crosses the view leaves no ghost (${view})`, async () => {
			const { plain, smooth, ghost, board } = await call("accumulate", look);
			// Counts different red values in the image: a slanted edge gains shades between black
			// and white as frames add up.
			expect(smooth).toBeGreaterThan(plain + 6);
			// Measured where the board started, at x = -100, while the board itself is measured
			// where it ends, at 100.
			expect(ghost).toBeLessThan(6);
			expect(board).toBeGreaterThan(200);
		});
	}

	imageTest("sprites and background layers stay as they are", async () => {
		const { difference, sprite, behind } = await call("keepFlatThings");
		expect(difference).toBeLessThan(0.5);
		expect([sprite, behind]).toEqual([
			[255, 0, 0],
			[255, 255, 255],
		]);
	});

	imageTest("cameras that alternate don't disturb each other's history", async () => {
		expect(await call("alternateCameras")).toBeLessThan(0.1);
	});

	test.skipIf(webgpu)("switching them often leaves nothing on the GPU, and they are back after its reset", async () => {
		const { early, late } = await call("switchOften");
		// Compares the counts after 2 rounds with those after 10 more, so even one texture lost
		// per round would show.
		expect(late).toEqual(early);
		expect(await call("compareAfterReset")).toBeLessThan(0.5);
	});

	test.skipIf(webgpu).each(["SSAO2RenderingPipeline", "SSRRenderingPipeline", "MotionBlurPostProcess", "TAARenderingPipeline"] as const)(
		"every value of %s shows, and leaves nothing behind",
		async (name) => {
			// An empty list means that each value changed the image and that numbers set to 0, -1
			// and 1,000,000 left no trace. That takes up to 112 frames for one number, so these
			// tests need their long time limit.
			expect(await call("findWrongValues", name)).toEqual([]);
		},
		240_000,
	);
});
