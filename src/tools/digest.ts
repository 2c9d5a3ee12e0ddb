/**
 * A number that differs when a content differs, made quickly: it only tells whether something must be written again,
 * and protects against nobody.
 */
export function digestText(text: string): number {
	let first = 0xdeadbeef;
	let second = 0x41c6ce57;
	for (let at = 0; at < text.length; at++) {
		const code = text.charCodeAt(at);
		first = Math.imul(first ^ code, 0x9e3779b1);
		second = Math.imul(second ^ code, 0x5f356495);
	}
	return finish(first, second, text.length);
}

/** Looks at four thousand places of a large file, not at every byte. */
export function digestBytes(bytes: Uint8Array): number {
	let first = 0xdeadbeef;
	let second = 0x41c6ce57;
	const step = Math.max(1, bytes.length / 4096);
	for (let at = 0; at < bytes.length; at += step) {
		const byte = bytes[Math.floor(at)]!;
		first = Math.imul(first ^ byte, 0x9e3779b1);
		second = Math.imul(second ^ byte, 0x5f356495);
	}
	return finish(first, second, bytes.length);
}

/** 53 bits, all that a number holds exactly. */
function finish(first: number, second: number, length: number): number {
	const high = Math.imul(first ^ (first >>> 15) ^ length, 0x735a2d97) ^ (second >>> 13);
	const low = Math.imul(second ^ (second >>> 15), 0xcaf649a9) ^ (high >>> 16);
	return (high & 0x1fffff) * 0x100000000 + (low >>> 0);
}
