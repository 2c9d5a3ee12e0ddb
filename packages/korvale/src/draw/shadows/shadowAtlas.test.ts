/*
 * Checks how tiles shrink and where they land when more is wanted than the atlas can hold.
 */
import { expect, test } from "vitest";
import { packTiles } from "./shadowAtlas.ts";

test("a point light beside the sun takes room from its farthest cascade, and all tiles lie side by side", () => {
	const cascades = [1, 2, 3, 4].map((unit) => ({ size: 4096, unit }));
	const faces = Array.from({ length: 6 }, () => ({ size: 1024, unit: "lamp" }));
	const { side, tiles } = packTiles([...cascades, ...faces], 8192);
	// In squares of 1024, 4 × 16 + 6 = 70 exceed the 64 of the atlas. Halving the last cascade
	// leaves 58.
	expect(tiles.map(({ size }) => size)).toEqual([4096, 4096, 4096, 2048, ...faces.map(() => 1024)]);
	const taken = new Set<string>();
	for (const { x, y, size } of tiles) {
		expect(Math.max(x, y) + size).toBeLessThanOrEqual(side);
		for (let part = 0; part < (size / 1024) ** 2; part++) {
			taken.add(`${x + (part % (size / 1024)) * 1024},${y + Math.floor(part / (size / 1024)) * 1024}`);
		}
	}
	// Overlapping tiles would share a square, and the set would be smaller.
	expect(taken.size).toBe(3 * 16 + 4 + 6);
});

test("the faces of one point light stay equally fine", () => {
	const { tiles } = packTiles(
		Array.from({ length: 6 }, () => ({ size: 1024, unit: "lamp" })),
		2048,
	);
	// Six faces of 1024² exceed 2048², so all are halved once.
	expect(new Set(tiles.map(({ size }) => size))).toEqual(new Set([512]));
});
