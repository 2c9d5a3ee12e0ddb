import type { TimeSlicer } from "../../misc/timeSlicer.ts";

/** The same triangles, with one vertex for all at the same position. Degenerate triangles go. */
export async function weldVertices(positions: ArrayLike<number>, indices: ArrayLike<number>, pauses: TimeSlicer): Promise<Uint32Array> {
	const first = await findFirstAtPosition(positions, pauses);
	const triangles = new Uint32Array(indices.length);
	let length = 0;
	for (let at = 0; at + 2 < indices.length; at += 3) {
		const a = first[indices[at]!]!;
		const b = first[indices[at + 1]!]!;
		const c = first[indices[at + 2]!]!;
		if (a !== b && b !== c && c !== a) {
			triangles[length++] = a;
			triangles[length++] = b;
			triangles[length++] = c;
		}
	}
	return triangles.slice(0, length);
}

/** A hash table by hand: texts as keys of a `Map` take ten times as long. */
async function findFirstAtPosition(positions: ArrayLike<number>, pauses: TimeSlicer): Promise<Uint32Array> {
	const count = Math.floor(positions.length / 3);
	const first = new Uint32Array(count);
	const size = 2 ** Math.ceil(Math.log2(count * 2 + 1));
	const slots = new Int32Array(size).fill(-1);
	// Adding 0 makes one zero of the two that there are.
	const bits = new Int32Array(Float32Array.from(positions, (value) => value + 0).buffer);
	for (let vertex = 0; vertex < count; vertex++) {
		const at = vertex * 3;
		const mixed = Math.imul(bits[at]!, 73856093) ^ Math.imul(bits[at + 1]!, 19349663) ^ Math.imul(bits[at + 2]!, 83492791);
		// The lowest bits of round numbers are all zero.
		let slot = (mixed ^ (mixed >>> 15)) & (size - 1);
		let known = slots[slot]!;
		while (known >= 0 && !isSamePosition(positions, known * 3, at)) {
			slot = (slot + 1) & (size - 1);
			known = slots[slot]!;
		}
		if (known < 0) {
			slots[slot] = vertex;
		}
		first[vertex] = known < 0 ? vertex : known;
		if ((vertex & 4095) === 0 && pauses.isDue) {
			await pauses.take();
		}
	}
	return first;
}

function isSamePosition(positions: ArrayLike<number>, one: number, other: number): boolean {
	return positions[one] === positions[other] && positions[one + 1] === positions[other + 1] && positions[one + 2] === positions[other + 2];
}
