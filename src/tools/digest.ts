// Numbers that differ when contents differ, made quickly: they tell whether a file must be written again, and protect
// against nobody.

import { withOwnLineEnds } from "./line-ends.ts";

const encoder = new TextEncoder();
let scratch = new Uint8Array(1 << 16);

function reserve(length: number): Uint8Array {
	if (scratch.length < length) {
		scratch = new Uint8Array(Math.ceil(length / 4) * 8);
	}
	return scratch;
}

/** Of texts in a row, as `digestBytes` of their UTF-8 says it. What stands in many texts is encoded only once, by the caller. */
export function digestText(...pieces: (string | Uint8Array)[]): number {
	// A character takes three bytes at most.
	const target = reserve(pieces.reduce((sum, piece) => sum + piece.length, 0) * 3 + 4);
	let length = 0;
	for (const piece of pieces) {
		if (typeof piece === "string") {
			length += encoder.encodeInto(piece, target.subarray(length)).written;
		} else {
			target.set(piece, length);
			length += piece.length;
		}
	}
	return digestScratch(length);
}

/** The same for a record that is written in another form. */
export const digestRecord = (record: object): number => digestText(JSON.stringify(record));

export function digestBytes(bytes: Uint8Array): number {
	// Copied to where whole words can be read: single bytes take many times as long.
	reserve(bytes.length + 4).set(bytes);
	return digestScratch(bytes.length);
}

/** Of a file's content, whatever line ends a text has. */
export const digestFile = (name: string, content: Uint8Array): number =>
	digestBytes(name.endsWith(".json") ? withOwnLineEnds(content) : content);

function digestScratch(length: number): number {
	scratch.fill(0, length, length + 4);
	const words = new Int32Array(scratch.buffer, 0, Math.ceil(length / 4));
	let first = length;
	let second = ~length;
	for (let at = 0; at < words.length; at++) {
		const word = words[at]!;
		first = (Math.imul(first, 0x9e3779b1) + word) | 0;
		second = Math.imul(second ^ word, 0x85ebca6b);
		second ^= second >>> 15;
	}
	// 53 bits, all that a number holds exactly.
	return (second & 0x1fffff) * 0x100000000 + (first >>> 0);
}
