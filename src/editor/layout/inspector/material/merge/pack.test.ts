/*
 * Checks `packPixels` on pictures one pixel wide and two high, where each expected list holds the
 * upper pixel's four bytes, then the lower one's.
 */
import { expect, test } from "vitest";
import { type Channel, packPixels } from "./pack.ts";

/**
 * Two pixels of four bytes. Reading `at` 3 gives 4 and 8.
 */
const color = new Uint8Array([1, 2, 3, 4, 0, 6, 7, 8]);
const grey = new Uint8Array([50, 60]);
const channel = (data: Uint8Array, step: number, at: number, isUpsideDown = false): Channel => ({ data, step, at, isUpsideDown });

test.each([
	[
		"each channel takes its own source; zero is a value like any other",
		[channel(grey, 1, 0), channel(color, 4, 0), null, channel(color, 4, 3)],
		[50, 1, 255, 4, 60, 0, 255, 8],
	],
	[
		"a picture that lies the other way is turned",
		[channel(grey, 1, 0, true), null, null, channel(color, 4, 1)],
		[60, 255, 255, 2, 50, 255, 255, 6],
	],
] as const)("%s", (_name, packing, expected) => {
	expect([...packPixels(1, 2, packing)]).toEqual(expected);
});
