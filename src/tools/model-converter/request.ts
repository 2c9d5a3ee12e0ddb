import { workers } from "desktop-shell/page";
import type { FileChunks } from "korvale";
import type { ConvertedModel } from "./model.ts";

/** A piece of the file, or its name when all of it was sent. */
export type ModelConverterRequest = Uint8Array | { fileName: string };
export type ModelConverterReply = { models: ConvertedModel[] } | { refusal: string };

/** In seconds. The converter may turn in circles on a damaged file. */
const longestWait = 300;

/** Lets a thread of the main process convert a model. It ends with its answer, and with the window. */
export async function requestConversion(fileName: string, data: ArrayBuffer | FileChunks, wait = longestWait): Promise<ConvertedModel[]> {
	const worker = workers.start("model-converter");
	let timer: ReturnType<typeof setTimeout> | undefined;
	try {
		const answer = new Promise<ModelConverterReply>((resolve, reject) => {
			worker.onmessage = ({ data }) => resolve(data as ModelConverterReply); // the thread says nothing else
			worker.onerror = () => reject(new Error("the converter has failed on it"));
			timer = setTimeout(() => reject(new Error(`the converter found no end within ${wait} seconds`)), wait * 1000);
		});
		answer.catch(() => {}); // it may fail while the file is still being sent
		if (data instanceof ArrayBuffer) {
			worker.postMessage(new Uint8Array(data));
		} else {
			for await (const piece of data) {
				worker.postMessage(piece);
			}
		}
		worker.postMessage({ fileName });
		const reply = await answer;
		if ("refusal" in reply) {
			throw new Error(reply.refusal);
		}
		return reply.models;
	} finally {
		clearTimeout(timer);
		worker.terminate();
	}
}
