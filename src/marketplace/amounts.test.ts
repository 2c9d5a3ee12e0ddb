/*
 * Checks the texts for sizes and the figures of a download whose stated size may be wrong.
 */
import { expect, test } from "vitest";
import { describeBytes, describeLoad } from "./amounts.ts";

test.each([
	[0, "0 B"],
	[0.4, "0.4 B"],
	[1000, "1000 B"],
	[1023, "1023 B"],
	[1024, "1 KB"],
	[1536, "1.5 KB"],
	[1_048_576, "1 MB"],
	[5 * 1024 ** 4, "5120 GB"],
])("%d bytes are %s", (bytes, text) => {
	expect(describeBytes(bytes)).toBe(text);
});

// If 50 bytes are stated and 100 arrive, the total grows to 100, so the bar stops at 100 percent.
test.each([
	["nothing", 0, [0, 0, 0]],
	["half", 50, [0, 100, 100]],
	["the truth", 100, [0, 50, 100]],
	["ten times as much", 1000, [0, 5, 10]],
])("a service that states %s: the bar stays between its ends", (_, stated, steps) => {
	expect([0, 50, 100].map((loaded) => describeLoad(loaded, stated, 2).progress)).toEqual(steps);
	// Neither zero bytes nor zero seconds may lead to a division by zero.
	expect(Object.values(describeLoad(0, stated, 0)).every(Number.isFinite)).toBe(true);
});
