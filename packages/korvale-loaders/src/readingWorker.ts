import type { Answer } from "./readAside.ts";
import { type ReaderName, readers } from "./readers.ts";

// Gets a file part by part, and last the name of its kind; answers what it holds.

const chunks: Uint8Array[] = [];

/** Once all are there: a place that grows with them would be copied again and again. */
function joinChunks(): Uint8Array {
	const bytes = new Uint8Array(chunks.reduce((sum, { length }) => sum + length, 0));
	let at = 0;
	for (const chunk of chunks.splice(0)) {
		bytes.set(chunk, at);
		at += chunk.length;
	}
	return bytes;
}

const answer = (content: Answer, transfer: Transferable[] = []) => globalThis.postMessage(content, { transfer });

globalThis.onmessage = ({ data }: MessageEvent<Uint8Array | ReaderName>) => {
	if (typeof data !== "string") {
		chunks.push(data);
		return;
	}
	try {
		const result = readers[data](joinChunks());
		const arrays = ("parts" in result ? result.parts : result).flatMap((part) => Object.values(part).filter(ArrayBuffer.isView));
		answer({ result }, [...new Set(arrays.map(({ buffer }) => buffer as ArrayBuffer))]);
	} catch (error) {
		answer({ refusal: error instanceof Error ? error.message : String(error) });
	}
};

answer({ isReady: true });
