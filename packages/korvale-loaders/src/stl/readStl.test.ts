import { expect, test } from "vitest";
import { readStl, StlReader } from "./readStl.ts";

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

/** Shows a reader the first bytes of a file, then ever more, as they come from a server that has told `size`. */
function readArriving(file: Uint8Array, size = file.length) {
	const reader = new StlReader();
	for (let length = 37; length < file.length; length += 71) {
		const memory = new Uint8Array(Math.max(size, length));
		memory.set(file.subarray(0, length));
		reader.look(memory, length);
	}
	return reader.finish(file);
}

test("a file that is read while it arrives gives what it gives as a whole", () => {
	const file = makeBinary(20);
	const whole = readStl(file);
	expect(whole[0]!.positions).toHaveLength(180);
	for (const told of [file.length, 0, 100_000]) {
		expect(readArriving(file, told)).toEqual(whole);
	}
	const text = new TextEncoder().encode(`solid a\n${"facet\nvertex 1 2 3\nvertex 4 5 6\nvertex 7 8 10\n".repeat(9)}endsolid\n`);
	expect(readArriving(text)).toEqual(readStl(text));
});

test("a file that ends early is refused, as is a corner that lies nowhere", () => {
	const file = makeBinary(20);
	expect(() => readArriving(file.subarray(0, 900), file.length)).toThrow("cut off");
	new DataView(file.buffer).setFloat32(96 + 7 * 50 + 4, Number.POSITIVE_INFINITY, true);
	expect(() => readArriving(file)).toThrow("triangle 8");
});
