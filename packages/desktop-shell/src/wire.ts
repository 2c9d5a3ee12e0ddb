// How messages travel between a page and the main process: JSON text, and behind it the bytes that it names.
// Several messages share one frame, so that thousands of small requests cost a few frames.

/** Marks a value that JSON has no form for. Starts with a control character, which no ordinary key does. */
const mark = "\u0001";
const markInText = '"\\u0001"';

/** [kind, id, name or outcome, ...]; see `Message`. */
export type Message =
	| ["send", name: string, args: unknown[]]
	| ["request", id: number, name: string, args: unknown[]]
	| ["reply", id: number, value: unknown]
	| ["failure", id: number, error: Error];

const arrays = {
	Uint8Array,
	Uint8ClampedArray,
	Int8Array,
	Uint16Array,
	Int16Array,
	Uint32Array,
	Int32Array,
	Float32Array,
	Float64Array,
	BigInt64Array,
	BigUint64Array,
};
type ArrayName = keyof typeof arrays;

function bytesOf(value: ArrayBuffer | ArrayBufferView): Uint8Array {
	return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : new Uint8Array(value);
}

function nameOfView(value: ArrayBufferView): ArrayName | "DataView" {
	if (value instanceof DataView) {
		return "DataView";
	}
	return (Object.keys(arrays) as ArrayName[]).find((name) => value instanceof arrays[name]) ?? "Uint8Array";
}

const isBuffer = (value: unknown): value is Uint8Array => typeof value === "object" && ArrayBuffer.isView(value) && "toJSON" in value;
const bare = (value: unknown) => (isBuffer(value) ? bytesOf(value) : value);

/**
 * With plain bytes instead of Node's buffers. JSON would ask each buffer for a list of its numbers, which takes longer than
 * all else together.
 */
function withBareBuffers(container: object): object {
	if (Array.isArray(container)) {
		return container.some(isBuffer) ? container.map(bare) : container;
	}
	for (const key in container) {
		if (isBuffer((container as Record<string, unknown>)[key])) {
			return Object.fromEntries(Object.entries(container).map(([key, value]) => [key, bare(value)]));
		}
	}
	return container;
}

/** Gives a JSON text; bytes, typed arrays and the like are named in it and appended to `parts`. */
function stringify(value: unknown, parts: Uint8Array[]): string {
	const text = JSON.stringify(bare(value), function (this: Record<string, unknown>, key, plain: unknown) {
		if (typeof plain === "string" || plain === null || typeof plain === "boolean") {
			return plain;
		}
		if (typeof plain === "number") {
			return Number.isFinite(plain) ? plain : { [mark]: String(plain) };
		}
		if (plain === undefined) {
			return Array.isArray(this) ? { [mark]: "undefined" } : undefined;
		}
		// `plain` is what a `toJSON` may have made of it.
		const raw = this[key];
		if (raw instanceof ArrayBuffer || ArrayBuffer.isView(raw)) {
			parts.push(bytesOf(raw));
			return { [mark]: raw instanceof ArrayBuffer ? "ArrayBuffer" : nameOfView(raw), part: parts.length - 1 };
		}
		if (raw instanceof Error) {
			const { code } = raw as NodeJS.ErrnoException;
			return { [mark]: "Error", name: raw.name, message: raw.message, code };
		}
		if (raw instanceof Map || raw instanceof Set) {
			return { [mark]: raw instanceof Map ? "Map" : "Set", entries: [...raw] };
		}
		return withBareBuffers(plain as object);
	});
	return text ?? "null";
}

interface Marked {
	[mark]: string;
	part?: number;
	entries?: unknown[];
	message?: string;
	name?: string;
	code?: string;
}

function restore(marked: Marked, parts: Uint8Array[]): unknown {
	const kind = marked[mark];
	switch (kind) {
		case "undefined":
			return undefined;
		case "Map":
			return new Map(restoreMarked(marked.entries, parts) as [unknown, unknown][]);
		case "Set":
			return new Set(restoreMarked(marked.entries, parts) as unknown[]);
		case "Error": {
			const error = new Error(marked.message);
			error.name = marked.name ?? "Error";
			return marked.code ? Object.assign(error, { code: marked.code }) : error;
		}
	}
	if (marked.part === undefined) {
		return Number(kind);
	}
	const bytes = parts[marked.part]!;
	if (kind === "Uint8Array") {
		return bytes;
	}
	const isAlone = bytes.length === bytes.buffer.byteLength;
	if (kind === "ArrayBuffer") {
		return (isAlone ? bytes : new Uint8Array(bytes)).buffer;
	}
	const { buffer, byteOffset, length } = bytes as Uint8Array<ArrayBuffer>;
	if (kind === "DataView") {
		return new DataView(buffer, byteOffset, length);
	}
	const TypedArray = arrays[kind as ArrayName];
	return new TypedArray(buffer, byteOffset, length / TypedArray.BYTES_PER_ELEMENT);
}

function restoreMarked(value: unknown, parts: Uint8Array[]): unknown {
	if (typeof value !== "object" || value === null) {
		return value;
	}
	if (mark in value) {
		return restore(value as Marked, parts);
	}
	for (const [key, member] of Object.entries(value)) {
		if (typeof member === "object" && member !== null) {
			(value as Record<string, unknown>)[key] = restoreMarked(member, parts);
		}
	}
	return value;
}

/** Under this name a worker thread hands over a message of many megabytes, as the frame that the page decodes. */
export const largeMessage = "~large";

/** Each part begins where numbers can be read in place. */
const align = (offset: number) => Math.ceil(offset / 8) * 8;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** A text when there are no bytes in it: what both sides read fastest. */
export function encodeFrame(value: unknown): string | Uint8Array<ArrayBuffer> {
	const parts: Uint8Array[] = [];
	const text = stringify(value, parts);
	if (parts.length === 0) {
		return text;
	}
	const head = encoder.encode(text);
	const sizes = 8 + parts.length * 4;
	const frame = new Uint8Array(parts.reduce((end, part) => align(end) + part.length, sizes + head.length));
	const view = new DataView(frame.buffer);
	view.setUint32(0, parts.length);
	view.setUint32(4, head.length);
	frame.set(head, sizes);
	let offset = sizes + head.length;
	for (const [index, part] of parts.entries()) {
		view.setUint32(8 + index * 4, part.length);
		offset = align(offset);
		frame.set(part, offset);
		offset += part.length;
	}
	return frame;
}

/**
 * With `areShared`, bytes stay where they are in the frame: copies of thousands of files would keep the page busy, and so would
 * their end. Otherwise each has a buffer of its own: callers look at `.buffer`, and one kept part must not hold the whole frame.
 */
export function decodeFrame(frame: string | Uint8Array, areShared = false): unknown {
	const parts: Uint8Array[] = [];
	let text = frame;
	if (typeof text !== "string" && text[0] === "[".charCodeAt(0)) {
		text = decoder.decode(text);
	}
	if (typeof text !== "string") {
		const bytes = text;
		const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
		const count = view.getUint32(0);
		const sizes = 8 + count * 4;
		let offset = sizes + view.getUint32(4);
		text = decoder.decode(bytes.subarray(sizes, offset));
		for (let index = 0; index < count; index++) {
			const size = view.getUint32(8 + index * 4);
			offset = align(offset);
			const part = bytes.subarray(offset, offset + size);
			parts.push(areShared ? part : new Uint8Array(part));
			offset += size;
		}
	}
	const value: unknown = JSON.parse(text);
	return text.includes(markInText) ? restoreMarked(value, parts) : value;
}
