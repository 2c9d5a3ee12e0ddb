import { expect, test, vi } from "vitest";
import { decodeFrame, encodeFrame } from "./wire.ts";

const travel = (value: unknown) => decodeFrame(encodeFrame(value));

test.each([
	["plain data", { a: [1, "two", null, true, { b: "ü\ud800" }] }],
	["values that JSON lacks", [undefined, Number.NaN, Number.POSITIVE_INFINITY, undefined]],
	["bytes", [new Uint8Array([1, 2, 3]), { deep: new Uint8Array([4]) }]],
	["typed arrays", [new Float32Array([0.5, -1]), new Uint16Array([65535]).buffer]],
	["maps and sets", [new Map([["a", new Uint8Array([9])]]), new Set([1, 2])]],
])("%s arrives as it was sent", (_, value) => {
	expect(travel(value)).toEqual(value);
});

test("bytes arrive with a buffer of their own", () => {
	const [first, second] = travel([Buffer.from("abc"), new Uint8Array(5)]) as Uint8Array[];
	expect(first?.buffer.byteLength).toBe(3);
	expect(second?.buffer.byteLength).toBe(5);
});

test("a file's bytes never become a list of numbers on their way", () => {
	const listed = vi.spyOn(Buffer.prototype, "toJSON");
	const file = Buffer.from("abc");
	const bytes = new Uint8Array(file);
	expect(travel(file)).toEqual(bytes);
	expect(travel(["reply", 1, [file, { data: file, size: 3 }, new Map([["a", file]])]])).toEqual([
		"reply",
		1,
		[bytes, { data: bytes, size: 3 }, new Map([["a", bytes]])],
	]);
	expect(listed).not.toHaveBeenCalled();
	listed.mockRestore();
});

test("many files can stay in the frame that brought them, where their numbers are read in place", () => {
	const numbers = new Float64Array([0.5, -1]);
	const files = [Buffer.from("abc"), new Uint8Array(numbers.buffer)];
	const [text, data, array] = decodeFrame(encodeFrame([...files, new Uint16Array([65535])]), true) as Uint8Array[];
	expect([String.fromCharCode(...text!), array]).toEqual(["abc", new Uint16Array([65535])]);
	expect(data!.buffer).toBe(text!.buffer);
	expect(new Float64Array(data!.buffer, data!.byteOffset, 2)).toEqual(numbers);
});

test("an error keeps message and code", () => {
	const [error] = travel([Object.assign(new Error("gone"), { code: "ENOENT" })]) as (Error & { code: string })[];
	expect(error).toBeInstanceOf(Error);
	expect([error?.message, error?.code]).toEqual(["gone", "ENOENT"]);
});
