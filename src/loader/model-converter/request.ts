import { workers } from "desktop-shell/page";
import type { ConvertedImage, ConvertedModel } from "./model.ts";

export interface ModelConverterRequest {
	path: string;
}

/**
 * Sent in two messages. All data of a message shares its memory, so geometry that stays in use would otherwise keep the images in
 * memory, too.
 */
export interface ModelConverterReply {
	models?: Omit<ConvertedModel, "images">[];
	/** A list for each model. */
	images?: ConvertedImage[][];
	refusal?: string;
}

/** In seconds. The converter can end up in an endless loop on a damaged file. */
const converterTimeout = 300;

/** Lets a thread of the main process read and convert a model. The thread ends after its answer, or with the window. */
export async function requestConversion(path: string, wait = converterTimeout): Promise<ConvertedModel[]> {
	const worker = workers.start("model-converter");
	let timer: ReturnType<typeof setTimeout> | undefined;
	try {
		return await new Promise((resolve, reject) => {
			const reply: ModelConverterReply = {};
			worker.onmessage = ({ data }) => {
				const { models, images, refusal } = Object.assign(reply, data); // the thread sends nothing else
				if (refusal !== undefined) {
					reject(new Error(refusal));
				} else if (models && images) {
					resolve(models.map((model, index) => ({ ...model, images: images[index]! })));
				}
			};
			worker.onerror = () => reject(new Error("the converter has crashed"));
			timer = setTimeout(() => reject(new Error(`the converter wasn't finished within ${wait} seconds`)), wait * 1000);
			worker.postMessage({ path } satisfies ModelConverterRequest);
		});
	} finally {
		clearTimeout(timer);
		worker.terminate();
	}
}
