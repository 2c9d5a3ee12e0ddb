import { parentPort } from "node:worker_threads";
import assimpjs from "assimpjs";
import { convertModel } from "../../tools/model-converter/convert.ts";
import type { ModelConverterReply, ModelConverterRequest } from "../../tools/model-converter/request.ts";

// Converts one file, which comes in pieces, and ends.

const assimp = assimpjs();
const pieces: Uint8Array[] = [];

parentPort!.on("message", async (request: ModelConverterRequest) => {
	if (request instanceof Uint8Array) {
		pieces.push(request);
		return;
	}
	const reply: ModelConverterReply = await assimp
		.then((ready) => ({ models: convertModel(ready, request.fileName, Buffer.concat(pieces)) }))
		.catch((error) => ({ refusal: error instanceof Error ? error.message : String(error) }));
	parentPort!.postMessage(reply);
});
