import { expect, test } from "vitest";
import { type PooledRange, VertexPool } from "./vertexPool.ts";

/** Vertices that all stand at the same number, and triangles between them. */
function makeData(number: number, vertexCount: number) {
	const attributes = new Map([["position", { data: new Float32Array(vertexCount * 3).fill(number), size: 3 }]]);
	return { attributes, vertexCount, indices: Uint32Array.from({ length: vertexCount * 2 }, (_, index) => index % vertexCount) };
}

/** All numbers that the triangles of a geometry show. */
function readRange({ drawn }: VertexPool, { firstIndex, indexCount }: PooledRange): number[] {
	const indices = drawn.index!.array.subarray(firstIndex, firstIndex + indexCount);
	return [...new Set([...indices].map((index) => drawn.getAttribute("position").getX(index)))];
}

test("geometries keep their vertices while others come and go, and the space of those that went is used again", () => {
	const pool = new VertexPool(makeData(0, 1).attributes);
	const present = new Map<number, PooledRange>();
	for (let number = 1; number <= 400; number++) {
		present.set(number, pool.add(makeData(number, 100 + (number % 7) * 50)));
		if (number > 10) {
			// Now the oldest leaves, now one from the middle.
			const gone = [...present.keys()][number % 2 === 0 ? 0 : 5]!;
			pool.remove(present.get(gone)!);
			present.delete(gone);
		}
		for (const [other, range] of present) {
			expect(readRange(pool, range)).toEqual([other]);
		}
	}
	expect(pool.drawn.getAttribute("position").count).toBeLessThan(20_000);
});
