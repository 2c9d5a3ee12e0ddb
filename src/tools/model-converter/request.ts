import { workers } from "desktop-shell/page";
import type { ConvertedModel } from "./model.ts";

export interface ModelConverterRequest {
	path: string;
}

export type ModelConverterReply = { models: ConvertedModel[] } | { refusal: string };

/** In seconds. The converter may turn in circles on a damaged file. */
const longestWait = 300;

/** Lets a thread of the main process read and convert a model. It ends with its answer, and with the window. */
export async function requestConversion(path: string, wait = longestWait): Promise<ConvertedModel[]> {
	const worker = workers.start("model-converter");
	let timer: ReturnType<typeof setTimeout> | undefined;
	try {
		const reply = await new Promise<ModelConverterReply>((resolve, reject) => {
			worker.onmessage = ({ data }) => resolve(data as ModelConverterReply); // the thread says nothing else
			worker.onerror = () => reject(new Error("the converter has failed on it"));
			timer = setTimeout(() => reject(new Error(`the converter found no end within ${wait} seconds`)), wait * 1000);
			worker.postMessage({ path } satisfies ModelConverterRequest);
		});
		if ("refusal" in reply) {
			throw new Error(reply.refusal);
		}
		return reply.models;
	} finally {
		clearTimeout(timer);
		worker.terminate();
	}
}
