/*
 * Checks in a browser page what needs real image decoding, canvases and drawing. Each test calls a
 * function of textures.page.ts by name and compares the plain values that come back. The tests
 * share one page, opened before the first and closed after the last.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { openTestPage, type TestPage } from "../../../../tests/support/test-page.ts";

let page: TestPage<typeof import("./textures.page.ts")>;
beforeAll(async () => {
	page = await openTestPage("packages/korvale/src/textures/textures.page.ts");
});
afterAll(() => page.close());

test.each(["image/png", "image/jpeg", "image/webp"])(
	"a %s image has its lowest row first when it is flipped, and reads upright either way",
	async (type) => {
		// JPEG and WebP change colours a little, so a channel may be off by up to 7: 250 passes
		// for 255, 247 doesn't. Green isn't checked.
		const isNear = (found: number[], red: number, blue: number) => Math.abs(found[0]! - red) < 8 && Math.abs(found[2]! - blue) < 8;
		for (const invertY of [true, false]) {
			const { lowest, top, bottom, size } = await page.call("decode", type, invertY);
			expect(size).toBe(8);
			expect(isNear(lowest, invertY ? 0 : 255, invertY ? 255 : 0), `first row ${lowest}`).toBe(true);
			expect(isNear(top, 255, 0), `top ${top}`).toBe(true);
			expect(isNear(bottom, 0, 255), `bottom ${bottom}`).toBe(true);
			// Transparent colours keep their full strength.
			expect(bottom[3]).toBe(type === "image/jpeg" ? 255 : 128);
		}
	},
);

// The three counts are taken after storing twice, after reading, copying and storing the parsed
// texture, and after painting it anew. Only the new paint may raise the count.
test("a dynamic texture is stored and copied with its pixels, which are encoded once for each change", async () => {
	expect(await page.call("storePainted")).toEqual({
		read: [16, 255, 128, 0, 255],
		copied: [16, 255, 128, 0, 255],
		painted: [16, 0, 0, 255, 255],
		encoded: [1, 1, 2],
	});
});

test("a sign can be read on planes and on layers, also when it comes from a file", async () => {
	const upright = [
		[255, 0, 0],
		[0, 0, 255],
	];
	expect(await page.call("showSign", true)).toEqual({ plane: upright, layer: upright, copy: upright });
	// Without the flip, only the layer has to be upright.
	expect(await page.call("showSign", false)).toMatchObject({ layer: upright });
});
