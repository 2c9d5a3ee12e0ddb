/*
 * Checks that polygons with holes are cut into triangles that cover the right area without
 * overlapping, wherever the list of vertices begins.
 */
import { expect, test } from "vitest";
import { triangulatePolygon } from "./polygon.ts";

/** What the triangles cover, each counted as positive: more than the polygon when they overlap. */
function coveredBy(at: number[], triangles: number[]): number {
	let covered = 0;
	for (let corner = 0; corner < triangles.length; corner += 3) {
		const [a, b, c] = [0, 1, 2].map((index) => triangles[corner + index]! * 3) as [number, number, number];
		covered += Math.abs((at[b]! - at[a]!) * (at[c + 1]! - at[a + 1]!) - (at[b + 1]! - at[a + 1]!) * (at[c]! - at[a]!)) / 2;
	}
	return covered;
}

const square = [
	[0, 0],
	[10, 0],
	[10, 10],
	[0, 10],
];
/** Clockwise, and back where it began. */
const hole = (x: number, y: number) => [
	[x, y],
	[x, y + 2],
	[x + 2, y + 2],
	[x + 2, y],
	[x, y],
];

// Each hole takes 4 from the square's 100. The repeated [0, 0] and the hole's closing vertex form
// the edge that is gone along twice; in the last case, the second hole hangs on a corner of the
// first.
test.each([
	["one hole", [...square, [0, 0], ...hole(4, 4)], 96],
	["two holes at one corner", [...square, [0, 0], ...hole(2, 6), [0, 0], ...hole(6, 2)], 92],
	["a hole behind another", [...square, [0, 0], ...hole(2, 2).slice(0, 3), ...hole(6, 6), ...hole(2, 2).slice(2)], 92],
])("a face keeps %s", (_, vertices, area) => {
	// The order in which ears are cut depends on the first vertex, so each one gets its turn. With
	// one hole, 10 vertices must give 8 triangles.
	for (let first = 0; first < vertices.length; first++) {
		const at = [...vertices.slice(first), ...vertices.slice(0, first)].flatMap(([x, y]) => [x!, y!, 0]);
		const triangles = triangulatePolygon(at, vertices.length);
		expect([first, triangles.length / 3, coveredBy(at, triangles)]).toEqual([first, vertices.length - 2, area]);
	}
});
