/*
 * Checks that geometries over the same memory share a copy, and that a changed one gets its own,
 * which it then keeps.
 */
import { expect, test } from "vitest";
import { NullEngine } from "../../engine/index.ts";
import { Geometry } from "../../meshes/index.ts";
import { Scene } from "../../scene/index.ts";
import { GeometryCopies } from "./geometryCopies.ts";

// The counts take different paths: 100 is compared by content, 12,000 has too many numbers for
// that but still fits a pool, and 40,000 is too large for pools.
test.each([100, 12_000, 40_000])("two geometries of %i vertices from one file are one on the GPU, until one changes", (count) => {
	const scene = new Scene(new NullEngine());
	// Three indices take the first 12 bytes, then each position takes 12.
	const file = new ArrayBuffer(count * 12 + 12);
	const houses = ["one", "other"].map((id) => {
		const geometry = new Geometry(id, scene);
		geometry.setVerticesData("position", new Float32Array(file, 12));
		geometry.setIndices(new Uint32Array(file, 0, 3));
		return geometry;
	}) as [Geometry, Geometry];
	const copies = new GeometryCopies();
	const shared = copies.get(houses[0]);
	expect(copies.get(houses[1])).toBe(shared);
	houses[0].setVerticesData("position", new Float32Array(count * 3).fill(1));
	const own = copies.get(houses[0]);
	expect(own).not.toBe(shared);
	expect(copies.get(houses[1])).toBe(shared);
	houses[0].setVerticesData("position", new Float32Array(count * 3).fill(2));
	expect(copies.get(houses[0])).toBe(own);
});
