/*
 * Compares rendered images of the materials with what their values should show. Scenes are built
 * and drawn by the functions of images.page.ts, which the tests reach by name through call; names,
 * numbers and small records come back. Thresholds leave room for small differences between images.
 */
import { expect } from "vitest";
import { describeImages } from "../../../tests/support/image-page.ts";

type Page = typeof import("./images.page.ts");

describeImages<Page>("packages/korvale-materials/src/images.page.ts", ({ call, imageTest }) => {
	imageTest("every value shows in the next frame, nothing else changes it, and files keep them all", async () => {
		const wrong: string[] = [];
		for (const name of await call("caseNames")) {
			const { changed, still, reread } = await call("tryCase", name);
			// All cases run before the check, so that one failure lists every wrong value with its
			// three differences.
			if (changed < 0.2 || still > 0.01 || reread > 0.01) {
				wrong.push(`${name}: ${changed.toFixed(2)} after the change, ${still.toFixed(2)} without one, ${reread.toFixed(2)} from its file`);
			}
		}
		expect(wrong).toEqual([]);
	});

	imageTest("what flows goes on by itself, and materials that share a shader keep their own colours", async () => {
		expect(await call("findStanding")).toEqual([]);
		const [top, bottom] = await call("shareShader");
		// The strongest channel must be red (0) for the first sphere and blue (2) for the second.
		expect([top!.indexOf(Math.max(...top!)), bottom!.indexOf(Math.max(...bottom!))]).toEqual([0, 2]);
	});

	imageTest("fire and lava glow", async () => {
		const { FireMaterial: fire, LavaMaterial: lava, CellMaterial: paint } = await call("spreadGlow");
		expect(fire).toBeGreaterThan(1);
		expect(lava).toBeGreaterThan(1);
		expect(paint).toBe(0);
	});

	imageTest("the sun stands where its values say, and normal maps rotate with their mesh", async () => {
		const [behind, left, right] = await call("findSun");
		expect(left![0] - left![1]).toBeGreaterThan(5);
		// Left and right must differ in opposite ways, which a sky that is brighter on one side by
		// itself could not pass.
		expect(right![1] - right![0]).toBeGreaterThan(5);
		expect(left![0]).toBeGreaterThan(behind![0] + 5);
		const [upright, turned] = await call("flipNormalMap");
		expect(upright! - turned!).toBeGreaterThan(20);
	});

	imageTest("water mirrors the meshes of its list where they stand", async () => {
		const { seen, expected, after, reread } = await call("mirrorBox");
		expect(Math.hypot(seen[0]! - expected[0]!, seen[1]! - expected[1]!)).toBeLessThan(1.5);
		// The average of no red pixels is NaN: the mirror image is gone.
		expect(after).toBeNaN();
		expect(reread).toBe(true);
	});

	imageTest("shadows stay when water mirrors clustered lights, too", async () => {
		expect(await call("addClusteredLight")).toBeLessThan(0.1);
	});
});
