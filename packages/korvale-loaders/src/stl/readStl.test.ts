/*
 * Checks that a binary STL file read in parts gives the same solids as one read at once, that text
 * isn't taken for binary, and that damaged files are refused with a fitting message.
 */
import { expect, test } from "vitest";
import { BinaryStl, readStl } from "./readStl.ts";

function makeBinary(triangles: number): Uint8Array {
	const bytes = new Uint8Array(84 + triangles * 50);
	const view = new DataView(bytes.buffer);
	view.setUint32(80, triangles, true);
	for (let triangle = 0; triangle < triangles; triangle++) {
		for (let value = 0; value < 9; value++) {
			view.setFloat32(96 + triangle * 50 + value * 4, Math.sin(triangle * 9 + value), true);
		}
	}
	return bytes;
}

/** Adds a file in parts of ever other lengths, as they come from a server that has told `size`. */
function readArriving(file: Uint8Array, size = file.length) {
	// 90 bytes hold the head and 6 bytes of the first triangle, so a triangle is split from the
	// start. The next parts have 57, 98, 112 and 28 bytes.
	const binary = BinaryStl.open(file.subarray(0, 90), size);
	for (let at = 0, length = 90; at < file.length; at += length, length = 7 + ((at * 13) % 140)) {
		binary?.add(file.subarray(at, at + length));
	}
	return binary?.finish();
}

test("a file that is read while it arrives gives what it gives as a whole", () => {
	const file = makeBinary(20);
	const whole = readStl(file);
	expect(whole[0]!.positions).toHaveLength(180);
	expect(readArriving(file)).toEqual(whole);
	const text = new TextEncoder().encode(`solid a\n${"facet\nvertex 1 2 3\nvertex 4 5 6\nvertex 7 8 10\n".repeat(9)}endsolid\n`);
	// 9 facets of 3 vertices with 3 numbers make 81.
	expect([readArriving(text), readStl(text)[0]!.positions.length]).toEqual([undefined, 81]);
});

test("a file that ends early is refused, as is a vertex without a valid position", () => {
	const file = makeBinary(20);
	// The full size is announced, but 900 bytes hold only 16 whole triangles of 20.
	expect(() => readArriving(file.subarray(0, 900), file.length)).toThrow("cut off");
	// Hits the first vertex's y in the triangle at index 7, which the message counts as 8.
	new DataView(file.buffer).setFloat32(96 + 7 * 50 + 4, Number.POSITIVE_INFINITY, true);
	expect(() => readArriving(file)).toThrow("triangle 8");
});
