/*
 * Checks that large model files go through one worker, and that the engine draws the sample files
 * nearly as three.js does. Everything runs in a single page, opened before the first test and
 * closed after the last, so what one call leaves there is still there for the next. Pictures come
 * back as flat lists of four numbers a pixel and are compared here.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../tests/support/test-page.ts";
import type { Shot } from "./likeness.page.ts";

let page: TestPage<typeof import("./likeness.page.ts")>;
beforeAll(async () => {
	page = await openTestPage("packages/korvale-loaders/src/likeness.page.ts");
});
afterAll(() => page.close());

/**
 * The lamps at scale 100 are enlarged by drawOurs alone; drawTheirs ignores the scale, so both
 * sizes must give the same picture.
 */
const shots: Shot[] = [
	{ file: "box-textured.glb", time: 0, eye: [1.1, 0.9, 1.6], target: [0, 0, 0] },
	{ file: "simple-skin.gltf", time: 1.2, eye: [0, 1, 4], target: [0, 1, 0] },
	{ file: "AnimatedMorphCube.gltf", time: 2, eye: [2, 3, 5], target: [0, 0.5, 0] },
	{ file: "packed-house.glb", time: 0, eye: [1.4, 1.9, 2.2], target: [0, 0.4, 0] },
	{ file: "house.obj", time: 0, eye: [1.4, 1.9, 2.2], target: [0, 0.4, 0] },
	{ file: "colors.obj", time: 0, eye: [0, 0.7, 2.5], target: [0, 0.7, 0] },
	{ file: "lamps.gltf", time: 0, eye: [0, 5, 5], target: [0, 0, 0], isLit: true },
	{ file: "lamps.gltf", time: 0, eye: [0, 5, 5], target: [0, 0, 0], isLit: true, scale: 100 },
	// Clear glass, brushed metal, a strong mirror, a veil and a line, all in centimetres.
	...[0, 4, 8, 12, 16].map((x): Shot => ({ file: "surfaces.gltf", time: 0, eye: [x, 0.6, 2.2], target: [x, 0, 0], isLit: true })),
	{ file: "house.stl", time: 0, eye: [1.4, 1.9, 2.2], target: [0, 0.4, 0] },
];

test("large files are read by one worker, which also refuses what is damaged", async () => {
	const text = Array.from({ length: 100_000 }, (_, index) => `v ${index} 0.5 1`).join("\n");
	expect(await page.call("loadLargeObj", `${text}\nf 1 2 3`)).toEqual({ workers: 1, vertices: 3, error: "" });
	// This load and the next expect 0 new workers because the first one's is still in use, so the
	// order of the calls matters.
	const refused = await page.call("loadLargeObj", `${text}\nf 1 2 200000`);
	expect(refused).toMatchObject({ workers: 0, vertices: 0, error: expect.stringContaining("line 100001") });
	expect(await page.call("loadLargeStl", 50_000)).toEqual({ workers: 0, vertices: 150_000, error: "" });
});

test.each(shots)("$file looks as the WebGL library's own loader shows it", async (shot) => {
	const [ours, theirs] = [await page.call("drawOurs", shot), await page.call("drawTheirs", shot)];
	// The background is black, so a sum of 24 or less over the three colours counts as empty.
	const isDrawn = (pixels: number[], at: number) => pixels[at]! + pixels[at + 1]! + pixels[at + 2]! > 24;
	let [drawn, otherShape, difference] = [0, 0, 0];
	for (let at = 0; at < theirs.length; at += 4) {
		drawn += isDrawn(theirs, at) ? 1 : 0;
		otherShape += isDrawn(ours, at) === isDrawn(theirs, at) ? 0 : 1;
		difference += [0, 1, 2].reduce((sum, part) => sum + Math.abs(ours[at + part]! - theirs[at + part]!), 0) / 3;
	}
	expect(drawn).toBeGreaterThan(500);
	expect(otherShape / drawn).toBeLessThan(0.02);
	// Of 255 for each pixel of the model.
	expect(difference / drawn).toBeLessThan(12);
});
