/*
 * Feeds the reader tiny files built by hand, each one row of two pixels: two kinds of two-byte
 * pixels with their expected RGBA, and a packed grey image that ends after its first pixel.
 */
import { expect, test } from "vitest";
import { readTga } from "./tga.ts";

/** Two pixels beside each other. */
const head = (type: number, bits: number) => [0, 0, type, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 1, 0, bits, 0];

test.each([
	["grey with alpha", [...head(3, 16), 80, 255, 200, 0], [80, 80, 80, 255, 200, 200, 200, 0]],
	["colours of 15 bits", [...head(2, 15), 0x00, 0x7c, 0x1f, 0x00], [255, 0, 0, 255, 0, 0, 255, 255]],
])("%s", (_, file, pixels) => {
	expect([...readTga(Uint8Array.from(file)).pixels]).toEqual(pixels);
});

test("a compressed image that is cut off is refused, not shown with a black rest", () => {
	expect(() => readTga(Uint8Array.from([...head(11, 8), 0, 80]))).toThrow("cut off");
});
