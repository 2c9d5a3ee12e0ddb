import type { Answer } from "./readAside.ts";
import { type ReaderName, readers } from "./readers.ts";

// Gets a file part by part, and last the name of its kind; answers what it holds.

let bytes = new Uint8Array(1024 * 1024);
let length = 0;

function append(chunk: Uint8Array): void {
	if (length + chunk.length > bytes.length) {
		const larger = new Uint8Array(Math.max(length + chunk.length, bytes.length * 2));
		larger.set(bytes.subarray(0, length));
		bytes = larger;
	}
	bytes.set(chunk, length);
	length += chunk.length;
}

const answer = (content: Answer, transfer: Transferable[] = []) => globalThis.postMessage(content, { transfer });

globalThis.onmessage = ({ data }: MessageEvent<Uint8Array | ReaderName>) => {
	if (typeof data !== "string") {
		append(data);
		return;
	}
	try {
		const result = readers[data](bytes.subarray(0, length));
		const arrays = ("parts" in result ? result.parts : result).flatMap((part) => Object.values(part).filter(ArrayBuffer.isView));
		answer({ result }, [...new Set(arrays.map(({ buffer }) => buffer as ArrayBuffer))]);
	} catch (error) {
		answer({ refusal: error instanceof Error ? error.message : String(error) });
	}
};

answer({ isReady: true });
