/*
 * Draws a wall with materials made from small sets of maps and compares the mean and brightest
 * values of the images. `look` has the material made here, embeds its pictures in the record and
 * passes it to the page, which all tests share. The expectations compare images with each other,
 * not with fixed colours.
 */
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { makeFromMaps } from "../../tests/support/make-from-maps.ts";
import { openTestPage, type TestPage } from "../../tests/support/test-page.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

let page: TestPage<typeof import("./material-look.page.ts")>;
beforeAll(async () => {
	page = await openTestPage("src/marketplace/material-look.page.ts");
});
afterAll(() => page.close());

async function look(maps: Record<string, string>) {
	const { record, folder } = await makeFromMaps({ "w_diff.png": "#c04020", ...maps });
	// The page gets only the record, so pictures that are named by a project path travel inside it
	// as data URLs.
	for (const texture of Object.values(record)) {
		if (typeof texture?.name === "string" && texture.name.startsWith("assets/")) {
			texture.name = texture.url = `data:image/png;base64,${readFileSync(join(folder, basename(texture.name)), "base64")}`;
		}
	}
	return page.call("look", record);
}
/**
 * Blue is left out because the background is blue.
 */
const brightness = ({ mean: [red, green] }: { mean: number[] }) => red! + green!;

test("under one lamp a wall looks as its maps say", async () => {
	const plain = await look({});
	expect(plain.mean[0]).toBeGreaterThan(1.5 * plain.mean[1]!);

	const [polished, dull] = [await look({ "w_rough.png": "#404040" }), await look({ "w_rough.png": "#fff" })];
	expect(polished.brightest).toBeGreaterThan(dull.brightest + 10);
	const metal = await look({ "w_rough.png": "#fff", "w_metal.png": "#fff" });
	expect(brightness(metal)).toBeLessThan(0.8 * brightness(dull));

	// Both lean upwards, to the light: the two conventions differ in the sign of green.
	const [up, down] = ["#80d0d0", "#8030d0"];
	// Green 0xd0 is 80 above the middle, 128, and 0x30 is 80 below it, so the images match only if
	// one map is inverted.
	const leaning = [await look({ "w_nor_gl.png": up }), await look({ "w_nor_dx.png": down })].map(brightness);
	expect(Math.abs(leaning[0]! - leaning[1]!)).toBeLessThan(4);
	expect(leaning[0]).toBeGreaterThan(brightness(await look({ "w_nor_gl.png": down })) + 10);

	expect((await look({ "w_emissive.png": "#008000" })).mean[1]).toBeGreaterThan(plain.mean[1]! + 30);
	// At 0x40 of 0xff the wall is about a quarter opaque, and the blue behind it shows through.
	expect((await look({ "w_opacity.png": "#404040" })).mean[2]).toBeGreaterThan(plain.mean[2]! + 60);
});
