import type { Announced, Answer } from "./readAside.ts";
import { type EarlyReader, earlyReaders, type ReaderName, readers } from "./readers.ts";

let kind: ReaderName;
let early: EarlyReader | undefined;

/** Parts are put together as they arrive, while there is time. */
let bytes = new Uint8Array(0);
let length = 0;

function addPart(part: Uint8Array): void {
	if (length + part.length > bytes.length) {
		// The server has told another size, or none.
		const larger = new Uint8Array(Math.max(length + part.length, bytes.length * 2));
		larger.set(bytes);
		bytes = larger;
	}
	bytes.set(part, length);
	length += part.length;
}

function takeFile(): Uint8Array<ArrayBuffer> {
	const file = bytes.subarray(0, length);
	bytes = new Uint8Array(0);
	length = 0;
	return file;
}

const answer = (content: Answer, transfer: Transferable[] = []) => globalThis.postMessage(content, { transfer });

/** The memory of all typed arrays in it, so that it can be handed over. */
function findBuffers(value: unknown): ArrayBuffer[] {
	if (ArrayBuffer.isView(value)) {
		return [value.buffer as ArrayBuffer]; // nothing here is shared
	}
	return value && typeof value === "object" ? Object.values(value).flatMap(findBuffers) : [];
}

globalThis.onmessage = async ({ data }: MessageEvent<Announced | Uint8Array | null>) => {
	if (data instanceof Uint8Array) {
		addPart(data);
		early?.look(bytes, length);
		return;
	}
	if (data) {
		kind = data.kind;
		early = earlyReaders[kind]?.();
		bytes = new Uint8Array(data.size);
		return;
	}
	try {
		const file = takeFile();
		const result = await (early ? early.finish(file) : readers[kind](file));
		early = undefined;
		answer({ result }, [...new Set(findBuffers(result))]);
	} catch (error) {
		answer({ refusal: error instanceof Error ? error.message : String(error) });
	}
};

answer({ isReady: true });
