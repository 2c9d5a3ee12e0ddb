/*
 * Puts five of 1000 splats at 500 on each axis and checks that the hull still ends close to the
 * rest.
 */
import { expect, test } from "vitest";
import { bytesPerSplat } from "./splatData.ts";
import { buildSplatHull } from "./splatHull.ts";

test("a few splats far outside make the blocks of a room no rougher", () => {
	const count = 1000;
	const data = new Uint8Array(count * bytesPerSplat).fill(255);
	const floats = new Float32Array(data.buffer);
	for (let index = 0; index < count; index++) {
		const isFar = index % 200 === 0;
		const place = isFar ? [500, 500, 500] : [index % 10, Math.floor(index / 10) % 10, Math.floor(index / 100)];
		floats.set([...place, 0.01, 0.01, 0.01], index * 8);
	}
	const { positions } = buildSplatHull(data);
	// The rest span 0 to 9: blocks measure 9 / 48 = 0.1875, the last ending at 9.1875.
	expect(Math.max(...positions!)).toBeGreaterThan(8.9);
	expect(Math.max(...positions!)).toBeLessThan(9.3);
});
