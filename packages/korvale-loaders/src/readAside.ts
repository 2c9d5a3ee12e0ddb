import type { FileChunks } from "korvale";
import { type ReaderName, type Readers, readers } from "./readers.ts";

/** What the worker answers; the first time, nothing but that it is there. */
export type Answer = { result: ReturnType<Readers[ReaderName]> } | { refusal: string } | { isReady: true };

async function joinChunks(chunks: FileChunks): Promise<Uint8Array> {
	const all: BlobPart[] = [];
	for await (const chunk of chunks) {
		all.push(chunk);
	}
	return new Uint8Array(await new Blob(all).arrayBuffer());
}

/** Reads a large file beside the page's own thread, which only hands on what arrives. */
export async function readAside<K extends ReaderName>(kind: K, data: ArrayBuffer | string | FileChunks): Promise<ReturnType<Readers[K]>> {
	const readHere = (bytes: Uint8Array) => readers[kind](bytes) as ReturnType<Readers[K]>; // the kind's own reader
	if (typeof data === "string") {
		return readHere(new TextEncoder().encode(data));
	}
	if (data instanceof ArrayBuffer) {
		return readHere(new Uint8Array(data));
	}
	if (typeof Worker === "undefined") {
		return readHere(await joinChunks(data));
	}
	const worker = new Worker(new URL("./readingWorker.ts", import.meta.url), { type: "module" });
	const next = () =>
		new Promise<Answer | null>((resolve) => {
			worker.onmessage = ({ data }) => resolve(data);
			worker.onerror = () => resolve(null);
		});
	try {
		if ((await next()) === null) {
			return readHere(await joinChunks(data)); // the game's bundler left the worker out, or the page allows none
		}
		const answered = next();
		for await (const chunk of data) {
			worker.postMessage(chunk, [chunk.buffer]);
		}
		worker.postMessage(kind);
		const answer = await answered;
		if (!answer || !("result" in answer)) {
			throw new Error(answer && "refusal" in answer ? answer.refusal : "there is not enough memory for it");
		}
		return answer.result as ReturnType<Readers[K]>; // the kind's own reader made it
	} finally {
		worker.terminate();
	}
}
