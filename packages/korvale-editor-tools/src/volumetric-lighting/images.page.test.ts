/*
 * Judges volumetric light by real images. The scenes are built and drawn in a test page, whose
 * functions are called by name and return brightness values or lists of complaints. The tests
 * compare these with margins such as 0.85 instead of exact pixels. One page serves all tests in
 * turn.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./images.page.ts")>;

beforeAll(async () => {
	page = await openTestPage("packages/korvale-editor-tools/src/volumetric-lighting/images.page.ts");
	// Creates the engine that the other functions of the page draw with, so it has to come first.
	await page.call("open");
});
afterAll(() => page.close());

test("the sun draws a beam through each opening of a window, and what is moved into one cuts it", async () => {
	const { open, cut, away } = await page.call("lookThroughWindow");
	expect(open.between).toBeLessThan(open.above * 0.85);
	expect(open.between).toBeLessThan(open.below * 0.85);
	// The board spans heights 15 to 95 and so closes the upper opening, from 20 to 80. The lower
	// beam has to stay as it was.
	expect(cut.above).toBeLessThan(open.above * 0.85);
	expect(cut.below).toBeGreaterThan(open.below * 0.95);
	expect(away.above).toBeGreaterThan(open.above * 0.95);
});

test("without a shadow map volumetric light is shadowed by what is on the screen", async () => {
	const { seen, unseen } = await page.call("shadeByScreen");
	expect(seen.shaded).toBeLessThan(seen.free * 0.85);
	expect(unseen.shaded).toBeGreaterThan(seen.shaded * 1.1);
	expect(unseen.free).toBeGreaterThanOrEqual(seen.free);
});

test("point and spot lights are scattered, clustered ones as well", async () => {
	const { single, clustered, crowded } = await page.call("hangInTheDust");
	expect(single.cone).toBeGreaterThan(15);
	expect(single.lamp).toBeGreaterThan(30);
	expect(single.beside).toBeLessThan(5);
	expect(clustered).toEqual(single);
	// The 60 added lamps are far away with a range of 1, so they may hardly change the image.
	expect(Math.abs(crowded.cone - single.cone)).toBeLessThan(5);
	expect(Math.abs(crowded.lamp - single.lamp)).toBeLessThan(5);
});

test("every setting of volumetric lighting changes the image", async () => {
	// An empty list means no complaints; otherwise each entry names a setting. With 14 cases of
	// three images each, this needs the longer timeout.
	expect(await page.call("changeAir")).toEqual([]);
}, 120_000);

test("nonsense in any number is gone with its undo", async () => {
	// Accumulation is on here, so a bad value could linger in later frames.
	expect(await page.call("typeNonsense")).toEqual([]);
}, 120_000);

test.each([false, true])(
	"the settings of a light change its own shafts alone (clustered: %s)",
	async (areClustered) => {
		expect(await page.call("changeLights", areClustered)).toEqual([]);
	},
	120_000,
);

test("shafts are shaded as much as their light says", async () => {
	const { dark, weaker, none } = await page.call("weakenShadows");
	expect(weaker).toBeGreaterThan(dark * 1.1);
	expect(none).toBeGreaterThan(weaker * 1.1);
});

test("beams look the same with logarithmic depth, in a part of the view and without perspective", async () => {
	const { evenDepth, part, flatBeams, off } = await page.call("compareViews");
	expect(evenDepth).toBeLessThan(0.1);
	expect(part.between).toBeLessThan(part.above * 0.85);
	expect(flatBeams.between).toBeLessThan(flatBeams.above * 0.85);
	// Without the effect the black things leave a black image.
	expect(off).toBe(0);
});

test("light is accumulated over some frames, and then nothing is drawn any more", async () => {
	const { gathering, rests, gathered, trails } = await page.call("gather");
	expect(gathering).toBeGreaterThan(5);
	expect(rests).toBe(true);
	expect(gathered).toBeLessThan(2);
	// A factor of 0.3 forgets a cut beam sooner than 0.005.
	expect(trails.short).toBeLessThan(trails.long - 5);
});
