/*
 * Plays the smoke with a simulated clock and panel, without drawing. Puffs are random, so the
 * checks are bounds that hold for every outcome.
 */
import { expect, test } from "vitest";
import { assistantIconColors } from "../../assistant-icon.tsx";
import { Smoke } from "./smoke.ts";

const [width, height, slide] = [1200, 800, 300];

/** The panel takes 360 pixels in 300 ms. Returns what is there after each frame. */
function play(frame: number) {
	let now = 0;
	let askedAt = 0;
	const getPanelLeft = () => {
		askedAt = now;
		return width - 360 * Math.min(1, now / slide);
	};
	const smoke = new Smoke(width, height, 0.4, slide, getPanelLeft);
	const counts: number[] = [];
	for (; smoke.move(now); now += frame) {
		counts.push(smoke.puffs.length);
		// The extra measurement here also sets askedAt, but only during the slide, so the last
		// check stays meaningful.
		if (now <= slide) {
			const edge = getPanelLeft();
			for (const { x, overlap } of smoke.puffs) {
				expect(x).toBeLessThanOrEqual(edge + overlap);
			}
		}
		expect(smoke.puffs.every((puff) => smoke.getAlpha(puff) >= 0 && smoke.getAlpha(puff) <= 0.4)).toBe(true);
	}
	return { smoke, counts, end: now, askedAt };
}

test.each([8, 16, 100])("smoke is the same at a picture each %i ms: as much of it, and none after 1.2 s", (frame) => {
	const { smoke, counts, end, askedAt } = play(frame);
	expect(counts[0]).toBe(40);
	// 40 + 0.6 * 300 = 220 puffs. At 16 ms the last sliding frame is at 288 ms and gives 212,
	// within the allowed 10.6.
	expect(Math.abs(Math.max(...counts) - (40 + 0.6 * slide))).toBeLessThanOrEqual(1 + 0.6 * frame);
	expect(end).toBeLessThanOrEqual(slide + 900 + frame);
	expect(smoke.puffs).toEqual([]);
	// Measuring the panel blocks the main thread.
	expect(askedAt).toBeLessThanOrEqual(slide);
});

test("its colours run from the top to the bottom", () => {
	const smoke = new Smoke(width, height, 0.4, slide, () => width);
	smoke.move(0);
	for (const { y, color } of smoke.puffs) {
		// The colours wrap around: y = 790 lies at 5.925 and may get colour 0. The distance 5.425
		// then counts as 0.575.
		const distance = Math.abs(assistantIconColors.indexOf(color) - (y / height) * 6 + 0.5);
		expect(Math.min(distance, 6 - distance)).toBeLessThanOrEqual(1.5);
	}
});
