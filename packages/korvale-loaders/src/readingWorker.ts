import { type ArrivingFile, arrivingFiles, findReader } from "./readers.ts";
import type { Announced, Answer } from "./readInWorker.ts";

let present: Announced;
let arriving: ArrivingFile | null = null;
let isFirst = true;

/** For files that have to be there as a whole. Parts are put together as they arrive, while there is time. */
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

function takePart(part: Uint8Array): void {
	if (isFirst) {
		isFirst = false;
		arriving = arrivingFiles[present.kind]?.(part, present.size) ?? null;
		bytes = new Uint8Array(arriving ? 0 : present.size);
	}
	arriving ? arriving.add(part) : addPart(part);
}

globalThis.onmessage = async ({ data }: MessageEvent<Announced | Uint8Array | null>) => {
	if (data instanceof Uint8Array) {
		takePart(data);
		return;
	}
	if (data) {
		present = data;
		isFirst = true;
		return;
	}
	try {
		const result = await (arriving ? arriving.finish() : findReader(present.kind)(takeFile(), present.otherEncoding));
		answer({ result }, [...new Set(findBuffers(result))]);
	} catch (error) {
		answer({ refusal: error instanceof Error ? error.message : String(error) });
	}
	arriving = null;
};

answer({ isReady: true });
