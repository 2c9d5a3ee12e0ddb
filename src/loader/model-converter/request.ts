import { workers } from "desktop-shell/page";
import type { ConvertedImage, ConvertedModel } from "./model.ts";

export interface ModelConverterRequest {
	path: string;
}

/**
 * Comes in parts. Images are one of their own: what a message brings shares its memory, and a shape that stays must not keep
 * the images that went to the disk.
 */
export interface ModelConverterReply {
	models?: Omit<ConvertedModel, "images">[];
	/** Of each model. */
	images?: ConvertedImage[][];
	refusal?: string;
}

/** In seconds. The converter may loop for ever on a damaged file. */
const converterTimeout = 300;

/** Lets a thread of the main process read and convert a model. It ends with its answer, and with the window. */
export async function requestConversion(path: string, wait = converterTimeout): Promise<ConvertedModel[]> {
	const worker = workers.start("model-converter");
	let timer: ReturnType<typeof setTimeout> | undefined;
	try {
		return await new Promise((resolve, reject) => {
			const reply: ModelConverterReply = {};
			worker.onmessage = ({ data }) => {
				const { models, images, refusal } = Object.assign(reply, data); // the thread says nothing else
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
