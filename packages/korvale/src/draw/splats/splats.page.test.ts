/*
 * Draws each case that the page names, one after another, and compares all four-letter results at
 * once, so that a failure shows every case that differs. Then it checks that a finished scene
 * leaves no textures behind, and that a lens in focus keeps splats bright.
 */
import { expect } from "vitest";
import { describeImages } from "../../../../../tests/support/image-page.ts";

type Splats = typeof import("./splats.page.ts");

/**
 * The keys must match the page's case names exactly: a missing or an extra one fails the
 * comparison.
 */
const expected: Record<string, string> = {
	"a spot": "r---",
	"one in front of another": "g---",
	"the same from behind": "r---",
	"within one capture": "g---",
	"the nearest of thousands": "g---",
	"long, leaning to the right": "r--r",
	"long, turned by its part": "r--r",
	"behind a mesh": "bbbb",
	"in front of a mesh": "rbbb",
	"far beyond the origin, behind glass": "bbbb",
	"in front of glass": "rbbb",
	"green from the front": "g---",
	"red from behind": "r---",
	"red from behind, turned by its part": "r---",
	"switched off": "----",
	"taken out": "----",
};

describeImages<Splats>("packages/korvale/src/draw/splats/splats.page.ts", ({ call, imageTest }) => {
	imageTest("splats stand where they are, and cover each other and meshes from all sides", async () => {
		const seen: Record<string, string> = {};
		for (const name of await call("caseNames")) {
			seen[name] = await call("readColors", name);
		}
		expect(seen).toEqual(expected);
		// Counted after all cases have run, so textures that stay for good are in both numbers.
		const textures = await call("countTextures");
		await call("readColors", "green from the front");
		expect(await call("countTextures"), "what an ended scene leaves on the GPU").toBe(textures);
	});

	imageTest("a lens that is focused on splats shows them sharp", async () => {
		const [sharp, focused] = await call("focus");
		expect(focused).toBeGreaterThan(sharp! * 0.9);
	});
});
