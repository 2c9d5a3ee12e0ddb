/*
 * Holds the expected results for images that the page module draws and reads back. Each test names
 * one exported function through `call`, and that function builds its own scenes and disposes of
 * them, so no test builds on what another has drawn.
 */
import { expect, test } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Sprites = typeof import("./sprites.page.ts");

const [red, green, blue, black, white] = [
	[255, 0, 0],
	[0, 255, 0],
	[0, 0, 255],
	[0, 0, 0],
	[255, 255, 255],
];

describeImages<Sprites>("packages/korvale/src/draw/quads/sprites.page.ts", ({ call, webgpu, imageTest }) => {
	imageTest("a sprite shows its cell of the sheet, the right way up", async () => {
		// The last blue comes from a named frame of an atlas, not from a cell number. The white
		// mark of cell 0 shows the orientation: `invertU` moves it to the right, `invertV` to the
		// bottom.
		expect(await call("showCells")).toEqual({ seen: [green, blue, black, blue], corners: ["topLeft", "topRight", "bottomLeft"] });
	});

	imageTest("a frame whose empty edges were cut off, or that lies on its side, looks as it was drawn", async () => {
		expect(await call("showCutFrames")).toEqual([green, black, white, red, black]);
	});

	imageTest("a sprite has neither a dark rim nor lines of the cells beside its own", async () => {
		expect(await call("showEdges")).toEqual([]);
	});

	imageTest("every value shows in the next frame", async () => {
		const wrong: string[] = [];
		for (const name of await call("changeNames")) {
			const { changed, still } = await call("tryChange", name);
			// `still` compares two images with no change in between, so that a scene which moves
			// by itself can't pass for a change that shows.
			if (changed < 0.5 || still > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one`);
			}
		}
		expect(wrong).toEqual([]);
	});

	imageTest("the nearer of two sprites covers the other, from all sides", async () => {
		// Blue with an alpha of 0.4 over green: 0.4 × 255 = 102 of blue, 0.6 × 255 = 153 of green.
		const [mixed, covered] = [[0, 153, 102], green];
		expect(await call("overlap")).toEqual({
			"clear first, front": mixed,
			"clear first, back": covered,
			"solid first, front": mixed,
			"solid first, back": covered,
			"same place, front": mixed,
			"same place, back": mixed,
		});
	});

	imageTest("those that are seen stay while hidden ones come", async () => {
		expect(await call("addUnseen")).toBe(0);
	});

	test.skipIf(webgpu)("two cameras that see them in another order each draw nothing while all is at rest", async () => {
		expect(await call("countFramesAtRest")).toBe(0);
	});

	imageTest("eleven blend modes give ten images, since two are the same", async () => {
		const seen = await call("showBlendModes");
		expect(Object.keys(seen)).toHaveLength(11);
		expect(new Set(Object.values(seen)).size, JSON.stringify(seen)).toBe(10);
	});

	imageTest("what stands in front hides what is behind, for the eye and for a click", async () => {
		// `moved` holds pairs of colour and click for rows 32, 12 and 20. The parent's quarter
		// turn and half size make 160 to the right into 80 upwards, so the sprite leaves row 32
		// for row 12. Row 20 lies beyond its edge.
		expect(await call("tryDepth")).toEqual({
			seen: [white, false, green, true],
			beside: false,
			moved: [false, false, true, true, false, false],
		});
	});
});
