// How messages between a page and the main process are encoded: JSON, followed by the byte arrays to which it refers. Several
// messages share one frame, so that thousands of small requests only need a few frames.

/** Marks a value that JSON can't represent. Begins with a control character, which ordinary keys don't contain. */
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
 * Replaces Node's buffers by plain byte arrays. JSON would convert each buffer to a list of numbers first, which takes longer
 * than everything else.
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

/** Returns JSON. Byte arrays and the like are appended to `parts`, and the JSON refers to them. */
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
		// `plain` is the result of `toJSON`, if there is one.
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

/** The key by which a worker thread passes on a message of many megabytes, already encoded as a frame for the page. */
export const largeMessage = "~large";

/** Each part is aligned, so that typed arrays can be created without a copy. */
const align = (offset: number) => Math.ceil(offset / 8) * 8;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** Returns a string when there are no byte arrays, because both sides read that fastest. */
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
 * With `areShared`, byte arrays stay parts of the frame: copying thousands of files would keep the page busy, and so would
 * freeing them. Otherwise each gets a buffer of its own, because callers use `.buffer`, and one part that is kept would keep the
 * whole frame in memory.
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
