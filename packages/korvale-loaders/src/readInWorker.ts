import type { FileChunks } from "korvale";
import type { ReaderName, ReadFile } from "./readers.ts";

/** What the worker hears of a file, before its parts come one by one, with `null` behind the last. */
export interface Announced {
	kind: ReaderName;
	/** 0 if it is unknown. */
	size: number;
	/** Of names that aren't UTF-8. */
	otherEncoding?: string;
}

/** What the worker answers; the first time, nothing but that it is there. */
export type Answer = { result: ReadFile } | { refusal: string } | { isReady: true };

async function joinChunks(chunks: FileChunks): Promise<Uint8Array<ArrayBuffer>> {
	const all: BlobPart[] = [];
	for await (const chunk of chunks) {
		all.push(chunk);
	}
	return new Uint8Array(await new Blob(all).arrayBuffer());
}

/** In milliseconds. */
const idleTimeout = 20_000;

/** One that has read a file reads the next in half the time: it is there, and its code is quick by now. */
let resting: { worker: Worker; timer: ReturnType<typeof setTimeout> } | null = null;

function next(worker: Worker): Promise<Answer | null> {
	return new Promise((resolve) => {
		worker.onmessage = ({ data }) => resolve(data);
		worker.onerror = () => resolve(null);
	});
}

/** Null where the game's bundler left the worker out, or the page allows none, such as one from another server. */
async function takeWorker(): Promise<Worker | null> {
	if (resting) {
		const { worker, timer } = resting;
		clearTimeout(timer);
		resting = null;
		return worker;
	}
	if (typeof Worker === "undefined") {
		return null;
	}
	let worker: Worker;
	try {
		worker = new Worker(new URL("./readingWorker.ts", import.meta.url), { type: "module" });
	} catch {
		return null;
	}
	if ((await next(worker)) === null) {
		worker.terminate();
		return null;
	}
	return worker;
}

function letRest(worker: Worker): void {
	if (resting) {
		worker.terminate();
		return;
	}
	const timer = setTimeout(() => {
		resting = null;
		worker.terminate();
	}, idleTimeout);
	resting = { worker, timer };
}

/** Reads a large file in a worker; the page's thread only hands on what arrives. */
export async function readInWorker<K extends ReaderName>(
	kind: K,
	data: ArrayBuffer | string | FileChunks,
	otherEncoding?: string,
): Promise<ReadFile<K>> {
	const readHere = async (bytes: Uint8Array<ArrayBuffer>) => {
		const { findReader } = await import("./readers.ts");
		return (await findReader(kind)(bytes, otherEncoding)) as ReadFile<K>; // the kind's own reader
	};
	if (typeof data === "string") {
		return readHere(new TextEncoder().encode(data));
	}
	if ("byteLength" in data) {
		return readHere(new Uint8Array(data));
	}
	const worker = await takeWorker();
	if (!worker) {
		return readHere(await joinChunks(data));
	}
	let answer: Answer | null = null;
	try {
		const answered = next(worker);
		worker.postMessage({ kind, size: data.size, otherEncoding } satisfies Announced);
		for await (const chunk of data) {
			worker.postMessage(chunk, [chunk.buffer]);
		}
		worker.postMessage(null);
		answer = await answered;
	} finally {
		// One that has failed, or got only a part of a file, is of no use any more.
		answer ? letRest(worker) : worker.terminate();
	}
	if (!answer || !("result" in answer)) {
		throw new Error(answer && "refusal" in answer ? answer.refusal : "there is not enough memory for it");
	}
	return answer.result as ReadFile<K>; // the kind's own reader made it
}
